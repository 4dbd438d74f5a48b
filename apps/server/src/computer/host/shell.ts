/** All that differs from one operating system to the next when commands run on the user's own computer. */
export interface HostShell {
  /** The program that runs the command line. `approved` lifts the sandbox's limits on writing. Fails when none can. */
  command(line: string, options: { approved: boolean }): Promise<Program>
  /** The command line that moves these paths to the Trash, if there is a program for it. */
  trash(quotedPaths: readonly string[]): string | undefined
  moveToTrash(paths: readonly string[]): Promise<void>
  /** What file tools never touch. */
  protectedPaths(home: string): string[]
  /** What commands can neither read nor write. */
  blockedPaths(home: string): string[]
  autorunPlaces(home: string, env?: NodeJS.ProcessEnv): AutorunPlaces
  /** What is never deleted, moved or copied. */
  dangerousRoots(home: string): string[]
}

export interface Program {
  file: string
  args: string[]
}

/** Places whose contents run later without the user starting them. Patterns are regular expressions over a full path. */
export interface AutorunPlaces {
  paths: readonly string[]
  patterns: readonly string[]
  /** Inside these, a folder that is moved in may bring such a place with it. */
  containers: readonly string[]
}
