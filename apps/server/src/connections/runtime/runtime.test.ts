/*
 * Runs the program lookup, the network environment and `installCommand` for real: the commands are
 * `sh` and `sleep` processes, and the looked-up programs are files in temporary folders. The
 * lookup goes through `ExtensionRuntime`, which gets a made-up server environment instead of the
 * process's own. The later tests follow one command through its possible ends: success, a missing
 * program, a bad exit code, the time limit and an abort.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { rememberSecret } from '#core/log/index.ts'
import { temporaryFolder } from '../../../test/config.ts'
import { isRunning } from '../../../test/mcp-servers.ts'
import { networkEnvironment } from './environment.ts'
import { installCommand } from './install-command.ts'
import { ExtensionRuntime } from './runtime.ts'

test('programs are found on the PATH, and their environment has the network settings but no key', async () => {
  const folder = temporaryFolder()
  writeFileSync(join(folder, 'npm'), '', { mode: 0o755 })
  // Without the execute bit this file is passed over. The answer is then a path from elsewhere or
  // the bare name `npx`, so the test only rules out this folder.
  writeFileSync(join(folder, 'npx'), '', { mode: 0o644 })
  const kept = { HTTPS_PROXY: 'http://proxy:1', NODE_EXTRA_CA_CERTS: '/ca', npm_config_registry: 'http://mirror' }
  const server = { PATH: folder, HOME: folder, OPENAI_API_KEY: 'k', npm_config_local_prefix: '/server', ...kept }

  const { npm, npx, env } = await new ExtensionRuntime(server).node()
  expect(npm).toBe(join(folder, 'npm'))
  expect(npx).not.toContain(folder)
  expect(env).toMatchObject(kept)
  expect(Object.keys(env)).not.toContain('OPENAI_API_KEY')
  expect(Object.keys(env)).not.toContain('npm_config_local_prefix')
})

test('behind a proxy, loopback is still reached directly', () => {
  // The user's lower-case list is kept and comes first; the loopback names are appended to it.
  expect(networkEnvironment({ http_proxy: 'http://proxy:1', no_proxy: '.corp' }).NO_PROXY).toBe(
    '.corp,127.0.0.1,localhost,::1',
  )
  expect(networkEnvironment({})).toEqual({})
})

test('a command gets its arguments as they are, no input and none of the keys', async () => {
  vi.stubEnv('OPENAI_API_KEY', 'server-key')
  onTestFinished(() => void vi.unstubAllEnvs())
  // After `sh -c script`, the next argument becomes `$0`. Had another shell read the command line,
  // `$(id)` would arrive as that command's output. `cat` ends at once because stdin is ignored;
  // with an open input it would wait until the time limit.
  const script = 'cat; echo "$0|$OPENAI_API_KEY|$GIT_TERMINAL_PROMPT|$OWN"'
  expect(await installCommand('sh', ['-c', script, '$(id)'], { env: { OWN: 'own' } })).toBe('$(id)||0|own')
})

test.each([
  ['no-such-program', [], '本机找不到 no-such-program，请先安装它再重试。'],
  ['sh', ['-c', 'echo bad install-secret-1 >&2; exit 3'], 'sh 没有成功（退出码 3）：bad [redacted]'],
])('the failure of %s says what went wrong', async (command, args, message) => {
  // Once remembered, the word is replaced wherever `redactText` meets it, so the quoted stderr
  // `bad install-secret-1` becomes `bad [redacted]`.
  rememberSecret('install-secret-1')
  await expect(installCommand(command, args)).rejects.toThrow(message)
})

test('a command that takes too long is stopped', async () => {
  await expect(installCommand('sleep', ['60'], { timeoutMs: 50 })).rejects.toThrow('运行超过')
})

test('an abort ends what the command has started, too', async () => {
  const pidFile = join(temporaryFolder(), 'pid')
  const stop = new AbortController()
  // The pid is written under another name and then moved, so the poll below can't find the file
  // while it is still empty. `wait` keeps the shell alive beside its background `sleep`.
  const script = 'sleep 60 & echo $! > "$0.new"; mv "$0.new" "$0"; wait'
  const run = installCommand('sh', ['-c', script, pidFile], { signal: stop.signal })
  await expect.poll(() => existsSync(pidFile)).toBe(true)
  stop.abort(new Error('stopped'))
  await expect(run).rejects.toThrow('stopped')
  // No polling is needed: `installCommand` awaits the end of the process group before it rejects.
  expect(isRunning(Number(readFileSync(pidFile, 'utf8')))).toBe(false)
})
