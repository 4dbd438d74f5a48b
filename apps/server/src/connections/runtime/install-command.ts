import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { basename } from 'node:path'
import type { Readable } from 'node:stream'
import type { Program } from '#computer/host/shell.ts'
import { AppError } from '#core/errors.ts'
import { redactText } from '#core/log/index.ts'
import { abortable, settlesWithin } from '#core/util/abort.ts'
import { hasCode } from '#core/util/error-code.ts'
import { endGroup, OWN_GROUP } from '#core/util/process-group.ts'
import { messageOf, tail } from '#core/util/text.ts'
import { childEnvironment } from './environment.ts'

export interface InstallOptions {
  cwd?: string
  /** Variables that are laid over `childEnvironment()`. */
  env?: Record<string, string>
  signal?: AbortSignal
  timeoutMs?: number
  /** Puts the program into a sandbox. */
  confined?(program: Program): Promise<Program>
}

const TIMEOUT_MS = 10 * 60_000
/** How long the last output is waited for: a process that has left the group may hold the streams open for ever. */
const LAST_OUTPUT_MS = 2000
const MAX_KEPT_CHARS = 200_000
const MAX_QUOTED_CHARS = 2000

/**
 * Runs one step of an installation, without a shell and without input, and answers the end of its output, trimmed.
 * Fails in words for the user, or with the signal's reason. However it ends, nothing that it started is left running.
 */
export async function installCommand(
  command: string,
  args: readonly string[],
  { cwd, env, signal, timeoutMs = TIMEOUT_MS, confined = async (bare) => bare }: InstallOptions = {},
): Promise<string> {
  signal?.throwIfAborted()
  const program = basename(command)
  const started = await confined({ file: command, args: [...args] })
  const child = spawn(started.file, started.args, {
    cwd,
    env: { ...childEnvironment(), GIT_TERMINAL_PROMPT: '0', ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
    detached: OWN_GROUP,
    windowsHide: true,
  })
  const [stdout, stderr] = [endOf(child.stdout), endOf(child.stderr)]
  const closed = new Promise((resolve) => child.once('close', resolve))
  const limit = AbortSignal.timeout(timeoutMs)

  try {
    await abortable(once(child, 'exit'), AbortSignal.any(signal ? [signal, limit] : [limit]))
  } catch (error) {
    signal?.throwIfAborted()
    if (limit.aborted) throw failure(`${program} 运行超过 ${timeoutMs / 1000} 秒，已停止。`)
    if (hasCode(error, 'ENOENT')) throw failure(`本机找不到 ${program}，请先安装它再重试。`)
    throw failure(`${program} 没能启动：${redactText(messageOf(error))}`)
  } finally {
    await endGroup(child.pid)
    await settlesWithin(closed, LAST_OUTPUT_MS)
    child.stdout.destroy()
    child.stderr.destroy()
  }

  if (child.exitCode === 0) return stdout().trim()
  const said = tail(redactText(stderr().trim() || stdout().trim()), MAX_QUOTED_CHARS)
  throw failure(`${program} 没有成功（${child.signalCode ?? `退出码 ${child.exitCode}`}）${said ? `：${said}` : '。'}`)
}

function failure(message: string): AppError {
  return new AppError(message, 422)
}

function endOf(stream: Readable): () => string {
  let text = ''
  stream.setEncoding('utf8').on('data', (chunk: string) => {
    text = tail(text + chunk, MAX_KEPT_CHARS)
  })
  return () => text
}
