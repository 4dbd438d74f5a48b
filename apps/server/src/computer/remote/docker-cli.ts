import { spawn } from 'node:child_process'
import { AppError } from '#core/errors.ts'
import { inheritedEnvironment, pickVariables } from '#core/util/environment.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { computerOutput } from '../service/remote.ts'
import type { Run } from './running.ts'

/** By these the client finds its engine. */
const CLIENT_VARIABLES = [
  ...['DOCKER_HOST', 'DOCKER_CONTEXT', 'DOCKER_CONFIG', 'DOCKER_API_VERSION', 'XDG_RUNTIME_DIR'],
  ...['DOCKER_TLS', 'DOCKER_TLS_VERIFY', 'DOCKER_CERT_PATH', 'USERPROFILE', 'SystemRoot'],
]

/** The `docker` command, with no shell and none of the server's keys. Fails only when it can't be started. */
export const runDocker: Run = (args, { timeoutMs, input, outputLimit, signal }) =>
  new Promise((resolve, reject) => {
    const output = computerOutput(outputLimit)
    if (signal?.aborted) return resolve({ ...output.result, interrupted: true })
    const env = { ...inheritedEnvironment(), ...pickVariables(process.env, CLIENT_VARIABLES) }
    const client = spawn('docker', args, { env, windowsHide: true })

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
    client.stderr.on('data', output.stderr)
    // A client that ends before it has read its input says why by its exit code.
    client.stdin.on('error', () => {}).end(input)
  })
