/** What the decisions about Codex's commands and file changes need of the host computer's safety policy. */
export interface HostPolicy {
  home: string

  decideCommand(command: string, where: Where): PolicyDecision
  /**
   * The computer service's own decision, with a plain removal rewritten: "allow", and the move to the Trash as `run`.
   * `undefined` when it refuses the folder.
   */
  commandDecision(command: string, cwd: string): Promise<PolicyDecision | undefined>
  dangerousRoots(home: string): readonly string[]
  reachesRoot(path: string, where: Where): boolean

  /** The absolute path. Fails with a `HostPathError`, whose message is meant for the user. */
  hostPath(path: string, home: string): string
  HostPathError: new (message: string) => Error
  expandHome(path: string, home: string): string
  protectedPaths(home: string): readonly string[]
  protectedKeys(access: { protected: readonly string[] }): Promise<readonly string[]>
  isProtected(path: string, keys: readonly string[]): boolean
}

interface Where {
  home: string
  cwd: string
  /** The folders that nothing may remove. */
  roots: readonly string[]
}

export interface PolicyDecision {
  decision: 'allow' | 'confirm' | 'deny' | 'trash'
  reason?: string
  run?: string
}
