/** File tools put nothing where it would run later, and take nothing away from there or from an agent's socket. */
import { dirname } from 'node:path'
import { isWithin } from '#core/util/paths.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type HostAccess, HostPathError, keysOf, pathKey, statusOf } from '../paths.ts'

const texts = zhCN.computerHost

/** Checked before anything is created or changed at `path`. The folders that would be created for it count too. */
export async function notAutorun(path: string, shown: string, access: HostAccess): Promise<void> {
  const { isAgent, runsLater } = await autorunTest(access)
  if (isAgent(path)) throw new HostPathError(texts.agentInside(shown))
  let entry = path
  do {
    if (runsLater(entry)) throw new HostPathError(texts.autorunPath(shown))
    entry = dirname(entry)
  } while (!(await statusOf(entry)))
}

/** Checked before the entry is moved or removed with all that it holds. */
export async function staysInPlace(path: string, shown: string, access: HostAccess): Promise<void> {
  const { holdsAgent, holds } = await autorunTest(access)
  if (holdsAgent(path)) throw new HostPathError(texts.agentInside(shown))
  if (holds(path)) throw new HostPathError(texts.autorunInside(shown))
}

/** Questions about real paths, answered from the disk as it is now. */
export async function autorunTest({ autorun, agents }: HostAccess) {
  const places = await keysOf(autorun.paths)
  const sockets = agents.map(pathKey)
  const matchesAny = (sources: readonly string[]) => {
    const expressions = sources.map((source) => new RegExp(source, 's'))
    return (key: string) => expressions.some((expression) => expression.test(key))
  }
  const matchesPattern = matchesAny(autorun.patterns)
  const isInContainer = matchesAny(autorun.containers)
  const byKey = (test: (key: string) => boolean) => (path: string) => test(pathKey(path))
  return {
    isAgent: byKey((key) => sockets.includes(key)),
    holdsAgent: byKey((key) => sockets.some((socket) => isWithin(key, socket))),
    runsLater: byKey((key) => places.some((place) => isWithin(place, key)) || matchesPattern(key)),
    holds: byKey((key) => places.some((place) => place !== key && isWithin(key, place))),
    /** A folder that is put here may bring something that runs later. */
    mayBecome: byKey((key) => [...places, ...sockets].some((place) => isWithin(key, place)) || isInContainer(key)),
  }
}
