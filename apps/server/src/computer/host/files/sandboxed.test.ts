/*
 * Sends file requests through `SandboxedFiles`, so that a separate process carries them out. In
 * the first group `mac` sets up a home with real sandbox rules and keeps two things apart: the
 * access by which the operations judge a path, and the rules that the system enforces. A test can
 * thus blind the first and see what the second still stops. The last test puts a small shell
 * script in place of the sandbox, to count how often a process is started.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, symlinkSync } from 'node:fs'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { MAC_PROGRAMS, macHome } from '../../../../test/mac/index.ts'
import { lacks } from '../../../../test/programs.ts'
import type { FileRequest } from '../../service/file-request.ts'
import type { HostAccess } from '../paths.ts'
import { darwinSandbox, type Sandbox, sandboxRules } from '../sandbox-darwin.ts'
import { darwinShell } from '../shell-darwin.ts'
import { SandboxedFiles } from './sandboxed.ts'

const texts = zhCN.computerHost

/**
 * "app/data" plays the server's own place, and ".zshrc" a file that runs later.
 */
async function mac(files: Record<string, string>) {
  const disk = macHome({ 'app/data/key': 'secret', 'app/data/sub/a': '', '.zshrc': '', ...files })
  const { home, at } = disk
  vi.stubEnv('HOME', home)
  onTestFinished(() => void vi.unstubAllEnvs())
  const shell = darwinShell(MAC_PROGRAMS)
  const [blocked, autorun, server] = [shell.blockedPaths(home), shell.autorunPlaces(home, {}), [at('app/data')]]
  const rules = await sandboxRules({ home, roots: [home], server, blocked, autorun, env: {} })
  const relaxed: boolean[] = []
  // `SandboxedFiles` asks for the sandbox at every request, even when it keeps the process, so
  // `relaxed` gets one entry per request.
  const sandbox: Sandbox = (program, options) => {
    relaxed.push(options.relaxed)
    return darwinSandbox(rules, MAC_PROGRAMS.sandbox)(program, options)
  }
  const access: HostAccess = { home, roots: [home], protected: server, autorun, agents: [] }
  // Each judged access gets processes of its own, which are closed when the test finishes. The
  // sandbox rules stay the same.
  const over = (judged: HostAccess) => {
    const files = new SandboxedFiles({ sandbox, access: judged, programs: MAC_PROGRAMS })
    onTestFinished(() => files.close())
    return (request: FileRequest) => files.request(request)
  }
  return { ...disk, access, over, ask: over(access), relaxed }
}

describe.skipIf(lacks('bwrap'))('a file request', () => {
  test('is kept out by the system where the path was judged before it led there', async () => {
    const { at, access, over } = await mac({ a: 'a' })
    // With these lists empty the operations find nothing to object to, so a refusal can only come
    // from the system.
    const ask = over({ ...access, protected: [], autorun: { paths: [], patterns: [], containers: [] } })
    const requests: FileRequest[] = [
      { operation: 'read', path: '~/app/data/key' },
      { operation: 'list', path: '~/app/data' },
      { operation: 'write', path: '~/app/data/key', text: 'a' },
      { operation: 'write', path: '~/.zshrc', text: 'a' },
      { operation: 'copy', path: '~/app/data/sub', to: '~/copy' },
      { operation: 'move', path: '~/a', to: '~/app/data/a' },
      { operation: 'trash', path: '~/app/data/key' },
    ]
    const state = () => execFileSync('find', [at('..'), '-printf', '%p %s\n'], { encoding: 'utf8' })
    const before = state()
    for (const request of requests) {
      const answer = await ask(request).catch((error: unknown) => error)
      // Only the name is compared, because the message depends on the system's error code.
      expect.soft(answer, `${request.operation} ${request.path}`).toMatchObject({ name: 'HostPathError' })
    }
    expect(state()).toBe(before)
  })

  test('is told why, also of a link to what nobody there can see', async () => {
    const { at, ask } = await mac({})
    symlinkSync(at('app/data'), at('link'))
    // The refusal repeats the path as it was asked for, and doesn't tell where the link leads.
    for (const path of ['~/app/data/key', '~/link/key']) {
      await expect(ask({ operation: 'read', path })).rejects.toThrow(texts.protectedPath(path))
    }
    await expect(ask({ operation: 'write', path: '~/link' })).rejects.toThrow(texts.protectedPath('~/link'))
    // The home itself isn't hidden: it's refused only for being a folder.
    await expect(ask({ operation: 'read', path: '~' })).rejects.toThrow(texts.notAFile('~'))
  })

  test('may write where things run later only for the sake of a folder: a repository, or one in ~/.config', async () => {
    const { ask, at, relaxed } = await mac({ a: '', 'proj/.git/hooks/run': '' })
    await ask({ operation: 'copy', path: '~/a', to: '~/b' })
    await ask({ operation: 'copy', path: '~/proj', to: '~/second' })
    await ask({ operation: 'trash', path: '~/second' })
    expect(existsSync(at('.Trash/second/.git/hooks/run'))).toBe(true)
    await ask({ operation: 'create_directory', path: '~/.config/app' })
    // Copying a single file keeps to the limited sandbox. Copying a folder, trashing and making a
    // folder each take the relaxed one.
    expect(relaxed).toEqual([false, true, true, true])
  })
})

test('one process serves request after request, until it has ended or its sandbox would be another', async () => {
  const { home, at, text } = macHome({ a: '', starts: '' })
  const access: HostAccess = {
    ...{ home, roots: [home], protected: [], agents: [] },
    autorun: { paths: [], patterns: [], containers: [] },
  }
  let rules = 'first'
  const sandbox: Sandbox = async ({ file, args }) => {
    // `rules` becomes the script's `$0`: it does nothing there, but makes the program differ when
    // it changes. `exec` keeps the process number, so the number written down is that of the file
    // process itself.
    return { file: 'sh', args: ['-c', `echo $$ >>${at('starts')}; exec "$@"`, rules, file, ...args] }
  }
  const files = new SandboxedFiles({ sandbox, access, programs: MAC_PROGRAMS })
  const starts = () => text('starts').trim().split('\n').map(Number)
  // Signal 0 only asks whether the process exists, and ESRCH means that it's gone.
  const ended = (pid = 0) => vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'), { timeout: 120_000 })

  // What some take for the end of a line is part of the text.
  await files.request({ operation: 'write', path: '~/a', text: '一\u2028二\r\n' })
  // JSON leaves U+2028 unescaped, so the order and the answer would be cut in two if their reader
  // ended a line there.
  expect(await files.request({ operation: 'read', path: '~/a' })).toMatchObject({ text: '一\u2028二\r\n' })
  expect(starts()).toHaveLength(1)

  process.kill(starts()[0] ?? 0, 'SIGKILL')
  await ended(starts()[0])
  // Both are asked at once, but the queue lets the second wait and find the process that the first
  // has started. That makes two starts in all, not three.
  await Promise.all(['~/a', '~/a'].map((path) => files.request({ operation: 'read', path })))
  expect(starts()).toHaveLength(2)

  rules = 'second'
  await files.request({ operation: 'read', path: '~/a' })
  // Nobody kills the second process here: being replaced closes its input, and it ends by itself.
  await ended(starts()[1])
  expect(starts()).toHaveLength(3)
  files.close()
  await ended(starts()[2])
})
