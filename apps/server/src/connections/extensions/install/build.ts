/** Makes a local server ready to run from its installed folder. This is where a stranger's scripts first run. */
import { existsSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, relative } from 'node:path'
import { isWithin } from '#core/util/paths.ts'
import type { LocalEntry } from '../../mcp/config/entries.ts'
import { joinPaths } from '../../runtime/environment.ts'
import { installCommand } from '../../runtime/install-command.ts'
import type { ExtensionRuntime } from '../../runtime/runtime.ts'
import { readManifest } from '../manifest.ts'
import type { InstallPlan } from '../types.ts'

export interface BuildSite {
  plan: InstallPlan
  /** The installed folder. */
  folder: string
  runtime: Pick<ExtensionRuntime, 'node' | 'bun'>
  signal?: AbortSignal
}

const NODE_PROGRAMS = ['node', 'npm', 'npx']

/** Answers the entry for the installed folder. Of the environment it gets only `PATH`: the rest is added at each start. */
export async function buildServer(planned: LocalEntry, site: BuildSite): Promise<LocalEntry> {
  const entry = site.plan.imported ? planned : moved(planned, site)
  if (!NODE_PROGRAMS.includes(entry.command)) return entry

  const downloads = entry.command === 'npx' || basename(entry.args[0] ?? '').includes('npx')
  const PATH = downloads || site.plan.imported ? (await site.runtime.node(site.signal)).env.PATH : await build(site)
  return { ...entry, env: { ...entry.env, PATH } }
}

function moved(entry: LocalEntry, { plan: { root, subpath }, folder }: BuildSite): LocalEntry {
  const move = (arg: string) => (isAbsolute(arg) && isWithin(root, arg) ? join(folder, relative(root, arg)) : arg)
  return { ...entry, cwd: join(folder, subpath), args: entry.args.map(move) }
}

/** Answers the `PATH` with which it was built. */
async function build({ plan: { subpath }, folder, runtime, signal }: BuildSite): Promise<string> {
  const cwd = join(folder, subpath)
  const { npm, env } = await runtime.node(signal)
  const { dependencies, devDependencies, scripts } = (await readManifest(folder, cwd)) ?? {}
  // Left to itself, npm would go up to the repository's workspaces.
  const alone = subpath ? ['--prefix', cwd, '--workspaces=false'] : []
  const run = (PATH: string, ...args: string[]) =>
    installCommand(npm, [...alone, ...args], { cwd, env: { ...env, PATH }, signal })

  if (dependencies || devDependencies) {
    await run(env.PATH, existsSync(join(cwd, 'package-lock.json')) ? 'ci' : 'install', '--no-audit', '--no-fund')
  }
  if (!scripts?.build) return env.PATH
  const bun = /\bbun\s/.test(scripts.build) ? await runtime.bun(signal) : 'bun'
  const PATH = bun === 'bun' ? env.PATH : joinPaths(dirname(bun), env.PATH)
  await run(PATH, 'run', 'build')
  return PATH
}
