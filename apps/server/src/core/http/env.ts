/** What every route behind authentication can rely on: `c.var.owner` is whose request it is. */
export interface AppEnv {
  Variables: { owner: string }
}
