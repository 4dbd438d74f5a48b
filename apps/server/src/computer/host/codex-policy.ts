import type { HostPolicy } from '#chat/codex/host-policy.ts'
import { expandHome } from '#core/util/paths.ts'
import { decideCommand } from '../policy/commands.ts'
import { HostPathError, hostPath, isProtected, protectedKeys } from './paths.ts'
import { reachesRoot } from './remove.ts'
import { darwinShell } from './shell-darwin.ts'

/** Codex runs its commands and writes its files itself, but under the same rules as the host computer. */
export function codexPolicy(home: string, commandDecision: HostPolicy['commandDecision']): HostPolicy {
  const { dangerousRoots, protectedPaths } = darwinShell()
  return {
    home,
    commandDecision,
    decideCommand,
    dangerousRoots,
    reachesRoot,
    hostPath,
    HostPathError,
    expandHome,
    protectedPaths,
    protectedKeys,
    isProtected,
  }
}
