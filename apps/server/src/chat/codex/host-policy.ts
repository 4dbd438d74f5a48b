/** What the decisions about Codex's commands and file changes need of the host computer's safety policy. */
export interface HostPolicy {
  home: string

  /** `roots` are the folders that no command may remove. */
  decideCommand(command: string, where: { home: string; cwd: string; roots: readonly string[] }): PolicyDecision
  /** The same with a plain removal rewritten: "allow", and the move to the Trash as `run`. */
  hostCommandPolicy(home: string, roots: readonly string[]): { decide(command: string, cwd: string): PolicyDecision }
  /** The computer service's own decision of that kind; `undefined` when it refuses the folder. */
  commandDecision?(command: string, cwd: string): Promise<PolicyDecision | undefined>
  dangerousRoots(home: string): readonly string[]
  reachesRoot(path: string, home: string, cwd: string, roots: readonly string[]): boolean

  /** The absolute path. Fails with a `HostPathError`, whose message is meant for the user. */
  hostPath(path: string, home: string): string
  HostPathError: new (message: string) => Error
  expandHome(path: string, home: string): string
  within(path: string, root: string): boolean
  protectedPaths(home: string): readonly string[]
  protectedKeys(access: { protected: readonly string[] }): readonly string[] | Promise<readonly string[]>
  isProtected(path: string, keys: readonly string[]): boolean
}

export interface PolicyDecision {
  decision: 'allow' | 'confirm' | 'deny' | 'trash'
  reason?: string
  run?: string
}
