/** Which paths Codex may name. It runs without a sandbox, so these checks are all that guards them. */
import { realpath } from 'node:fs/promises'
import { serverPaths } from '#core/config.ts'
import { followLinks, isWithin } from '#core/util/paths.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { HostPolicy } from '../host-policy.ts'
import type { CodexServices } from '../runtime.ts'

/** Says no to Codex. Its message is the reason that Codex is given. */
export class Denial extends Error {
  override readonly name = 'Denial'
}

export interface HostAccess {
  policy: HostPolicy
  /** Nothing may remove these. */
  dangerousRoots: string[]
  /** The real path of `path`. Fails with a `Denial` when it is protected, or isn't inside the roots though it must be. */
  check(path: string, rule?: { insideRoots: boolean }): Promise<string>
}

const known = new WeakMap<CodexServices, HostAccess>()

/** Worked out once for each server. Fails with a `Denial` when Codex may not use this computer at all. */
export async function hostAccess(services: CodexServices): Promise<HostAccess> {
  const { config, policy } = services
  if (!config.computerEnabled || config.computerProvider !== 'host') throw new Denial(zhCN.computerHost.disabled)
  const access = known.get(services) ?? (await readAccess(config, policy))
  known.set(services, access)
  return access
}

async function readAccess(config: CodexServices['config'], policy: HostPolicy): Promise<HostAccess> {
  const { home } = policy
  const roots = config.computerHostRoots?.length ? config.computerHostRoots : ['/']
  const realRoots = await Promise.all(roots.map((root) => realpath(root).catch(() => root)))
  const keys = await policy.protectedKeys({ protected: [...policy.protectedPaths(home), ...serverPaths(config)] })
  const isInside = (path: string) => realRoots.some((root) => isWithin(root.normalize(), path.normalize()))

  async function realPathOf(path: string): Promise<string> {
    try {
      return await followLinks(policy.hostPath(path, home))
    } catch (error) {
      throw new Denial(error instanceof policy.HostPathError ? error.message : zhCN.computerHost.protectedPath(path))
    }
  }

  return {
    policy,
    dangerousRoots: [...policy.dangerousRoots(home), ...serverPaths(config)],
    async check(path, rule) {
      const real = await realPathOf(path)
      if (policy.isProtected(real, keys)) throw new Denial(zhCN.computerHost.protectedPath(path))
      if (rule?.insideRoots && !isInside(real)) throw new Denial(zhCN.computerHost.outsideRoots(path, roots))
      return real
    },
  }
}
