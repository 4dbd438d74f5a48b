/** A skill's scripts run in a copy on the user's computer, so that the installed files stay as they are. */
import { randomUUID } from 'node:crypto'
import { lstat, mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Program } from '#computer/host/shell.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { unlessMissing } from '#core/util/error-code.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { type InstallOptions, installCommand } from '../runtime/install-command.ts'
import { SKILL_FILENAME } from '../skills/types.ts'
import { copyWithoutLinks } from './tree.ts'
import type { InstalledExtension } from './types.ts'

export interface CopyPlace {
  /** The first one that `resolve` accepts is taken. */
  roots: readonly string[]
  /** The real path. Fails for one that the agent couldn't reach. */
  resolve(path: string): Promise<string>
  /** The same program, kept from what is hidden from agents. They may change the copy while it runs there. */
  confined(program: Program): Promise<Program>
}

export interface CopyOptions {
  /** Installed into a virtual environment of the copy's own. */
  pythonPackages?: readonly string[]
  signal?: AbortSignal
}

export interface CopiedSkill {
  /** The installed skill's. In the copy, a command may have put a link to anything in the place of its file. */
  text: string
  copy: ExecutionCopy
}

export interface ExecutionCopy {
  workspace: string
  /** An empty folder in the workspace. */
  outputDirectory: string
  /** The skill's file in the copy. */
  path: string
  pythonExecutable?: string
}

const VENV = '.venv'
const VENV_PYTHON = process.platform === 'win32' ? join('Scripts', 'python.exe') : join('bin', 'python')
const VENV_LIFE_MS = 24 * 60 * 60_000

/** Every call makes a new one. It holds what the agent has made, so only a failure here or in `withPython` removes it. */
export async function makeExecutionCopy(
  owner: string,
  { id, path }: InstalledExtension,
  place: CopyPlace,
): Promise<CopiedSkill> {
  const base = await baseFolder(owner, place)
  await mkdir(base, { recursive: true, mode: 0o700 })
  await removeOldEnvironments(base, id, place).catch((error) => backgroundFailure('old skill environments', error))
  const workspace = await place.resolve(join(base, `${id}-${randomUUID()}`))
  return orRemoved(workspace, async () => {
    await copyWithoutLinks(path, workspace)
    const outputDirectory = join(workspace, `task-${randomUUID()}`)
    await mkdir(outputDirectory, { mode: 0o700 })
    const text = await readFile(join(path, SKILL_FILENAME), 'utf8')
    return { text, copy: { workspace, outputDirectory, path: join(workspace, SKILL_FILENAME) } }
  })
}

/** The copy with the packages that were asked for. They may take minutes, so the caller no longer holds the lock. */
export function withPython(
  copy: ExecutionCopy,
  { confined }: CopyPlace,
  { pythonPackages = [], signal }: CopyOptions,
): Promise<ExecutionCopy> {
  const { workspace } = copy
  return orRemoved(workspace, async () => {
    signal?.throwIfAborted()
    if (pythonPackages.length === 0) return copy
    return { ...copy, pythonExecutable: await installPython(pythonPackages, { cwd: workspace, confined, signal }) }
  })
}

/**
 * Removes the Python environments of the skill's earlier copies: each may take hundreds of megabytes. What the agent has
 * made lies beside them, and stays. A command in the sandbox does it, since an agent can lead the path to something hidden.
 */
async function removeOldEnvironments(base: string, id: string, { confined }: CopyPlace): Promise<void> {
  const old: string[] = []
  for (const name of await readdir(base)) {
    const venv = join(base, name, VENV)
    const status = name.startsWith(`${id}-`) ? await unlessMissing(lstat(venv)) : undefined
    if (status && status.mtimeMs < Date.now() - VENV_LIFE_MS) old.push(venv)
  }
  if (old.length > 0) await installCommand('rm', ['-rf', ...old], { cwd: base, confined })
}

async function orRemoved<T>(workspace: string, work: () => Promise<T>): Promise<T> {
  try {
    return await work()
  } catch (error) {
    await rm(workspace, { recursive: true, force: true })
    throw error
  }
}

async function baseFolder(owner: string, { roots, resolve }: CopyPlace): Promise<string> {
  let refusal: unknown = new Error('当前电脑没有可用的技能工作目录。')
  for (const root of new Set(roots)) {
    try {
      return await resolve(join(root, '墨萤工作区', 'skills', sha256Hex(owner).slice(0, 16)))
    } catch (error) {
      refusal = error
    }
  }
  throw refusal
}

async function installPython(packages: readonly string[], options: InstallOptions & { cwd: string }): Promise<string> {
  const venv = join(options.cwd, VENV)
  const python = join(venv, VENV_PYTHON)
  // Nobody has asked for any stranger's code to run: not the skill's, which Python would import from this folder or
  // find in a ".venv" that came with it, nor that of a package that isn't a wheel.
  await installCommand('python3', ['-I', '-m', 'venv', '--clear', venv], options)
  const pip = ['-I', '-m', 'pip', 'install', '--disable-pip-version-check', '--only-binary', ':all:']
  await installCommand(python, [...pip, ...packages], options)
  return python
}
