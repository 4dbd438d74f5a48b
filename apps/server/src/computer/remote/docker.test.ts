/*
 * Runs `DockerComputer` against a real engine, and skips these tests where there is none. Each
 * test takes a new deployment; those that need a working computer start it first, then send shell
 * commands and file requests through the same running computer. The others set up foreign
 * containers, bad images or an unreachable engine, and expect a particular error.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { docker, lacksEngine, newDeployment } from '../../../test/docker.ts'
import { askFiles } from '../service/bridge.ts'
import { MAX_PDF_BYTES } from '../service/file-limits.ts'
import type { FileRequest } from '../service/file-request.ts'
import { DockerComputer } from './docker.ts'

const withEngine = test.skipIf(lacksEngine())
const texts = zhCN.computerErrors

/**
 * `start` has to come first: `running` throws unless the container's status is `running`.
 */
async function started() {
  const backend = new DockerComputer(newDeployment().config)
  await backend.start(owner)
  const computer = await backend.running(owner)
  const exec = (command: string, { cwd = '/workspace', signal = new AbortController().signal } = {}) =>
    computer.exec(command, cwd, signal, { timeoutMs: 60_000 })
  const ask = (operation: FileRequest['operation'], path: string, more = {}) =>
    askFiles(computer, { operation, path: `/workspace/${path}`, ...more }, { explained: false })
  return { exec, ask }
}

withEngine('a command is confined, bounded, and says how it ended', async () => {
  const { exec } = await started()
  const confined = await exec('id -u; ls /sys/class/net/*/ -d; grep CapBnd /proc/self/status; touch /var/tmp/x')
  // With the `s` flag the lookahead spans all the remaining output, so `eth` may appear nowhere in
  // it.
  expect(confined.stdout).toMatch(/^1000\n(?!.*eth).*CapBnd:\s0+\n$/s)
  expect(confined.stderr).toContain('Read-only file system')
  // 124 is also what `timeout` exits with, but this ends long before the 60 seconds are over.
  expect(await exec('node -v && git --version && exit 124')).toMatchObject({ exitCode: 124, timedOut: false })
  expect(await exec('pwd', { cwd: '/workspace/no' })).toMatchObject({ exitCode: 126, stderr: `${texts.noCwd}\n` })
  // Of the 200,000 bytes, 65,536 lines of two bytes are kept: 131,072.
  expect(await exec('yes | head -c 200000')).toMatchObject({ truncated: true, stdout: 'y\n'.repeat(65_536) })
  // Refused before any shell runs, hence no newline as `echo` adds above.
  expect(await exec('echo \0')).toMatchObject({ exitCode: 126, stderr: texts.nulInCommand })
  expect(await exec('sleep 50', { signal: AbortSignal.timeout(300) })).toMatchObject({ interrupted: true })
})

withEngine('a command can’t lock the next one out of the workspace', async () => {
  const { exec } = await started()
  // This takes the execute bit from `/workspace` itself; the next `exec` restores it before its
  // `cd`.
  await exec('chmod -R 644 .')
  expect(await exec('pwd')).toMatchObject({ exitCode: 0, stdout: '/workspace\n', stderr: '' })
})

withEngine('the file program answers as the user’s own computer does, and follows no link', async () => {
  const { exec, ask } = await started()
  // `big` is one byte over 256 KiB, and `json.py` would end the file program if Python imported
  // it.
  await exec(`ln -s /tmp out; ln -s run.sh link; mkfifo pipe; head -c 262145 /dev/zero >big
    printf '\\xd7\\xe2' >gbk; echo 'raise SystemExit(1)' >json.py; install -m 755 /dev/null run.sh`)
  expect(await ask('mkdir', 'a/文 件/')).toEqual({ path: '/workspace/a/文 件' })
  await ask('write', 'a/b', { text: '1' })
  await ask('write', 'run.sh', { text: 'echo 你好\n' })
  // `./run.sh` runs only if the write has kept the mode 755 that `install` set.
  expect([await ask('read', 'run.sh'), await exec('./run.sh')]).toMatchObject([
    { path: '/workspace/run.sh', text: 'echo 你好\n' },
    { stdout: '你好\n' },
  ])
  // D7 E2 isn't valid UTF-8, so the bytes come back as base64 instead of text.
  expect(await ask('read', 'gbk')).toEqual({ path: '/workspace/gbk', base64: '1+I=' })
  expect(await ask('list', 'a')).toMatchObject({
    entries: [{ type: 'directory' }, { name: 'b', path: '/workspace/a/b', type: 'file', size: 1 }],
  })
  const base64 = Buffer.alloc(MAX_PDF_BYTES, '%PDF-').toString('base64')
  await ask('write_pdf', 'a.pdf', { base64 })
  // Compared outside the matcher, so that a failure doesn't print the whole file.
  expect(Object(await ask('read_pdf', 'a.pdf')).base64 === base64).toBe(true)

  const refused = {
    read: ['link', 'pipe', 'big', 'a', '../etc/passwd'],
    write: ['link', 'out/x', 'a', 'missing/x'],
    mkdir: ['out/x', 'big'],
    list: ['out'],
    read_pdf: ['run.sh'],
  }
  for (const [operation, paths] of Object.entries(refused)) {
    for (const path of paths) {
      // The second argument of `expect` names the path in a failure.
      await expect(ask(operation as keyof typeof refused, path), path).rejects.toThrow(texts.fileFailedDetail)
    }
  }
})

withEngine('a container or volume that only bears the name is refused and left alone', async () => {
  const { config, container, volume, labels } = newDeployment()
  const backend = new DockerComputer(config)
  docker('volume', 'create', volume)
  // There is no container yet, so `start` gets as far as the volume, which lacks the labels.
  await expect(backend.start(owner)).rejects.toThrow(texts.workspaceMismatch)

  const labelled = Object.entries(labels).map(([name, value]) => `--label=${name}=${value}`)
  // Name and labels are right here, but of the isolation only the network is.
  docker('run', '-d', '--network=none', `--name=${container}`, ...labelled, config.computerImage, 'sleep', '600')
  // All four check the container before they act, so neither `start` removes it nor `stop` ends
  // it.
  for (const call of ['state', 'start', 'running', 'stop'] as const) {
    await expect(backend[call](owner)).rejects.toThrow(texts.isolationMismatch)
  }
  expect(docker('inspect', '--format={{.State.Status}}', container)).toBe('running')
})

withEngine('a faulty set-up is an error, never a stopped computer', async () => {
  const { config } = newDeployment()
  const startWith = (computerImage: string) => new DockerComputer({ ...config, computerImage }).start(owner)
  // The leading `-` fails the name check, before Docker is called; `never-built` passes it, and
  // fails because `run` never pulls.
  await expect(startWith('--privileged')).rejects.toThrow(texts.imageInvalid)
  await expect(startWith('never-built')).rejects.toThrow(texts.dockerFailed)

  const backend = new DockerComputer(config)
  expect(await backend.state(owner)).toBe('stopped')
  onTestFinished(() => void vi.unstubAllEnvs())
  // The client now fails without saying "no such container", so this must not read as `stopped`.
  vi.stubEnv('DOCKER_HOST', 'unix:///nowhere.sock')
  await expect(backend.state(owner)).rejects.toThrow(texts.dockerFailed)
  vi.stubEnv('PATH', '/nowhere')
  await expect(backend.stop(owner)).rejects.toThrow(texts.dockerCliMissing)
})
