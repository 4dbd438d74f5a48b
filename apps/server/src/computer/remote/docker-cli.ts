import { spawn } from 'node:child_process'
import { AppError } from '#core/errors.ts'
import { inheritedEnvironment, pickVariables } from '#core/util/environment.ts'
import { localTimeZone } from '#core/util/time.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { CommandResult } from '../service/backend.ts'
import { computerOutput } from '../service/remote.ts'
import type { RunOptions } from './running.ts'

/** By these the client finds its engine. */
const CLIENT_VARIABLES = [
  ...['DOCKER_HOST', 'DOCKER_CONTEXT', 'DOCKER_CONFIG', 'DOCKER_API_VERSION', 'XDG_RUNTIME_DIR'],
  ...['DOCKER_TLS', 'DOCKER_TLS_VERIFY', 'DOCKER_CERT_PATH', 'USERPROFILE', 'SystemRoot'],
]

/** A byte that UTF-8 never holds, and a single one, which no chunk's end can cut. */
const END_MARK = 0xff
/** Runs its arguments and marks their end. What bash would say of a killed program is left out. */
const MARKING_THE_END = `{ "$@" 2>&3 3>&-; } 3>&2 2>/dev/null; code=$?; printf '\\x${END_MARK.toString(16)}' >&2; exit $code`

/**
 * Runs a program in a container. One that wasn't seen to end counts as interrupted, whatever the client says: when its
 * connection to the engine breaks, that exits with 0 while the program runs on.
 */
export async function runInContainer(container: string, argv: string[], options: RunOptions): Promise<CommandResult> {
  const exec = ['exec', '--env', `TZ=${localTimeZone()}`, ...(options.input ? ['--interactive'] : []), container]
  let ended = false
  const result = await runDocker([...exec, 'bash', '-c', MARKING_THE_END, 'bash', ...argv], options, (chunk) => {
    if (!chunk.includes(END_MARK)) return chunk
    ended = true
    return chunk.filter((byte) => byte !== END_MARK)
  })
  const seenToEnd = ended && result.exitCode !== null
  return seenToEnd || result.timedOut ? result : { ...result, exitCode: null, interrupted: true }
}

/** The `docker` command, with no shell and none of the server's keys. Fails only when it can't be started. */
export function runDocker(
  args: string[],
  { timeoutMs, input, outputLimit, signal }: RunOptions,
  siftStderr = (chunk: Uint8Array) => chunk,
): Promise<CommandResult> {
  return new Promise((resolve, reject) => {
    const output = computerOutput(outputLimit)
    if (signal?.aborted) return resolve({ ...output.result, interrupted: true })
    const env = { ...inheritedEnvironment(), ...pickVariables(process.env, CLIENT_VARIABLES) }
    // Out of reach of the terminal's Ctrl-C: the stopping server still needs it. On Windows, detaching opens a console.
    const client = spawn('docker', args, { env, windowsHide: true, detached: process.platform !== 'win32' })

    const giveUp = (why: 'timedOut' | 'interrupted') => () => {
      output.result[why] = true
      client.kill('SIGKILL')
      // A helper of the client, such as ssh, may hold them open.
      client.stdout.destroy()
      client.stderr.destroy()
    }
    const timer = setTimeout(giveUp('timedOut'), timeoutMs)
    const interrupt = giveUp('interrupted')
    signal?.addEventListener('abort', interrupt)

    client.on('error', () => reject(new AppError(zhCN.computerErrors.dockerCliMissing, 503)))
    client.on('close', (exitCode) => {
      clearTimeout(timer)
      signal?.removeEventListener('abort', interrupt)
      resolve({ ...output.finish(), exitCode })
    })
    client.stdout.on('data', output.stdout)
    client.stderr.on('data', (chunk) => output.stderr(siftStderr(chunk)))
    // A client that ends before it has read its input says why by its exit code.
    client.stdin.on('error', () => {}).end(input)
  })
}
