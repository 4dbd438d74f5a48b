/** Which paths Codex may name. It runs without a sandbox, so these checks are all that guards them. */
import { readlink, realpath } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { serverPaths } from '#core/config.ts'
import { hasCode } from '#core/util/error-code.ts'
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
  if (!policy) throw new Denial('这个运行环境还没有本机命令的安全规则，不能运行命令或修改文件。')
  const access = known.get(services) ?? (await readAccess(config, policy))
  known.set(services, access)
  return access
}

async function readAccess(config: CodexServices['config'], policy: HostPolicy): Promise<HostAccess> {
  const { home } = policy
  const roots = config.computerHostRoots?.length ? config.computerHostRoots : ['/']
  const realRoots = await Promise.all(roots.map((root) => realpath(root).catch(() => root)))
  const keys = await policy.protectedKeys({ protected: [...policy.protectedPaths(home), ...serverPaths(config)] })
  const isInside = (path: string) => realRoots.some((root) => policy.within(path.normalize(), root.normalize()))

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

const MISSING = ['ENOENT', 'ENOTDIR', 'ENAMETOOLONG']
const MAX_LINKS = 40

/** Where a write to `path` would land, also when it doesn't exist yet or is a link to something that doesn't. */
async function followLinks(path: string, links = 0): Promise<string> {
  try {
    return await realpath(path)
  } catch (error) {
    if (!MISSING.some((code) => hasCode(error, code)) || links > MAX_LINKS) throw error
    const folder = await followLinks(dirname(path), links)
    const entry = join(folder, basename(path))
    const target = await readlink(entry).catch(() => undefined)
    return target === undefined ? entry : followLinks(resolve(folder, target), links + 1)
  }
}
