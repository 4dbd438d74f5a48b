/** Processes on the user's own computer. None of them inherits the server's keys. */
import { type ChildProcess, execFile, spawn } from 'node:child_process'
import type { Readable } from 'node:stream'
import { StringDecoder } from 'node:string_decoder'
import { promisify } from 'node:util'
import { AppError } from '#core/errors.ts'
import { inheritedEnvironment } from '#core/util/environment.ts'
import { isFolder } from '#core/util/paths.ts'
import { endGroup } from '#core/util/process-group.ts'
import { messageOf } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type CommandResult, commandResult } from '../service/backend.ts'
import type { HostShell, Program } from './shell.ts'

const HOST_DEFAULT_TIMEOUT_MS = 30_000
const HOST_MAX_TIMEOUT_MS = 600_000
/** Bytes, for each stream. */
export const HOST_OUTPUT_LIMIT = 65_536

/** A process that has left the group may hold the streams open for ever. */
const GIVE_UP_MS = 5000

interface RunOptions {
  cwd: string
  approved?: boolean
  signal?: AbortSignal
  timeoutMs?: number
}

/** Runs a command to its end. Never fails: what kept it from starting is in `stderr`. */
export async function runHost(shell: HostShell, line: string, options: RunOptions): Promise<CommandResult> {
  try {
    const program = await shell.command(line, { approved: options.approved === true })
    return await watch(startInGroup(program, options.cwd, 'pipe'), options)
  } catch (error) {
    return commandResult({ stderr: messageOf(error) })
  }
}

/**
 * Starts a command as the leader of a new process group. `output` takes both streams: pipes, or an open file.
 * Fails with 400 without the folder, for which the system would blame the program.
 */
export function startInGroup({ file, args }: Program, cwd: string, output: 'pipe' | number): ChildProcess {
  if (!isFolder(cwd)) throw new AppError(zhCN.computerHost.noCwd(cwd), 400)
  return spawn(file, args, { cwd, env: inheritedEnvironment(), detached: true, stdio: ['ignore', output, output] })
}

/** What one of the system's own programs prints. Fails unless it succeeds in time. */
export async function runProgram(file: string, args: readonly string[], timeout: number): Promise<string> {
  return (await promisify(execFile)(file, args, { env: inheritedEnvironment(), timeout, killSignal: 'SIGKILL' })).stdout
}

async function watch(child: ChildProcess, { signal, timeoutMs }: RunOptions): Promise<CommandResult> {
  const result = commandResult()
  for (const name of ['stdout', 'stderr'] as const) {
    readUpToLimit(child[name], (text, cut) => {
      result[name] += text
      result.truncated ||= cut
    })
  }

  const ended = Promise.withResolvers<void>()
  child.once('error', (error) => {
    result.stderr += error.message
    ended.resolve()
  })
  child.once('close', (code) => {
    if (child.pid && !result.timedOut && !result.interrupted) result.exitCode = code
    ended.resolve()
  })

  let patience: NodeJS.Timeout | undefined
  let groupEnded: Promise<void> | undefined
  const end = (cause: 'timedOut' | 'interrupted') => {
    result[cause] = true
    groupEnded ??= endGroup(child.pid)
    patience ??= setTimeout(ended.resolve, GIVE_UP_MS)
  }
  const interrupt = () => end('interrupted')
  const limit = setTimeout(end, Math.min(timeoutMs ?? HOST_DEFAULT_TIMEOUT_MS, HOST_MAX_TIMEOUT_MS), 'timedOut')
  if (signal?.aborted) interrupt()
  signal?.addEventListener('abort', interrupt)

  await ended.promise
  clearTimeout(limit)
  clearTimeout(patience)
  signal?.removeEventListener('abort', interrupt)
  child.stdout?.destroy()
  child.stderr?.destroy()
  // A child that writes elsewhere may outlast the shell, and a server that stops waits only for this result.
  await groupEnded
  return result
}

/** Goes on reading past the limit, or the command would block on a full pipe. */
function readUpToLimit(stream: Readable | null, take: (text: string, cut: boolean) => void): void {
  const decoder = new StringDecoder('utf8')
  let room = HOST_OUTPUT_LIMIT
  stream?.on('data', (chunk: Buffer) => {
    const kept = chunk.subarray(0, room)
    room -= kept.length
    take(decoder.write(kept), kept.length < chunk.length)
  })
}
