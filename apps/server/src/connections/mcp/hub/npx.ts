/** Fetches the package of an `npx` entry before its start: a first download may take longer than a server has to answer. */
import { access } from 'node:fs/promises'
import { basename, delimiter, dirname, join, resolve } from 'node:path'
import { abortable } from '#core/util/abort.ts'
import { childEnvironment } from '../../runtime/environment.ts'
import { installCommand } from '../../runtime/install-command.ts'
import { isLocal, type LocalEntry, type McpEntry } from '../config/entries.ts'

export class NpxPackages {
  readonly #fetches = new Map<string, Promise<unknown>>()
  readonly #closed = new AbortController()

  /**
   * Fetches each package once in this process. Runs nothing of it but its install scripts, as npx would. Fails in words for
   * the user. A caller who gives up doesn't end the download: npx would keep a package that is half there.
   */
  async fetch(entry: McpEntry, signal: AbortSignal): Promise<void> {
    if (!isLocal(entry) || !/^npx\b/.test(basename(entry.command))) return
    const packages = packagesOf(entry.args)
    if (!packages || (await isInstalled(packages.program, entry))) return

    const { command, cwd, env } = entry
    const args = ['--yes', ...packages.options, '--', 'node', '-e', '0']
    const key = JSON.stringify([args, cwd])
    const fetching = this.#fetches.get(key) ?? installCommand(command, args, { cwd, env, signal: this.#closed.signal })
    this.#fetches.set(key, fetching)
    fetching.catch(() => this.#fetches.delete(key))
    await abortable(fetching, signal)
  }

  /** Settles when no download is running any more. */
  async close(): Promise<void> {
    this.#closed.abort()
    await Promise.allSettled(this.#fetches.values())
  }
}

interface Packages {
  options: string[]
  /** The program that is started, when it is also the package's name. */
  program?: string
}

/** `undefined` where an option isn't known: its value might pass for a package. */
function packagesOf(args: readonly string[]): Packages | undefined {
  const options: string[] = []
  for (const [index, arg] of args.entries()) {
    if (/^(?:-p|--package)$/.test(args[index - 1] ?? '')) options.push(`--package=${arg}`)
    else if (/^--[\w-]+=/.test(arg)) options.push(arg)
    else if (!arg.startsWith('-')) {
      const isNamed = options.some((option) => option.startsWith('--package='))
      return isNamed ? { options } : { options: [...options, `--package=${arg}`], program: arg }
    } else if (!/^(?:-y|--yes|-q|--quiet|-p|--package|--prefer-offline|--)$/.test(arg)) return undefined
  }
  return undefined
}

/** npx takes a program of that name before it looks for a package, which may be somebody else's. */
async function isInstalled(program: string | undefined, { cwd = process.cwd(), env }: LocalEntry): Promise<boolean> {
  if (program === undefined) return false
  const folders = (env.PATH ?? childEnvironment().PATH).split(delimiter)
  for (let folder = resolve(cwd); ; folder = dirname(folder)) {
    folders.push(join(folder, 'node_modules', '.bin'))
    if (folder === dirname(folder)) break
  }
  const found = await Promise.allSettled(folders.map((folder) => access(join(folder, program))))
  return found.some(({ status }) => status === 'fulfilled')
}
