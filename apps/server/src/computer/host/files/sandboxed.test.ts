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
import { fileInSandbox } from './sandboxed.ts'

const texts = zhCN.computerHost

async function mac(files: Record<string, string>) {
  const disk = macHome({ 'app/data/key': 'secret', 'app/data/sub/a': '', '.zshrc': '', ...files })
  const { home, at } = disk
  vi.stubEnv('HOME', home)
  onTestFinished(() => void vi.unstubAllEnvs())
  const shell = darwinShell(MAC_PROGRAMS)
  const [blocked, autorun, server] = [shell.blockedPaths(home), shell.autorunPlaces(home, {}), [at('app/data')]]
  const rules = await sandboxRules({ home, roots: [home], server, blocked, autorun, env: {} })
  const relaxed: boolean[] = []
  const sandbox: Sandbox = (program, options) => {
    relaxed.push(options.relaxed)
    return darwinSandbox(rules, MAC_PROGRAMS.sandbox)(program, options)
  }
  const access: HostAccess = { home, roots: [home], protected: server, autorun, agents: [] }
  const ask = (request: FileRequest, judged = access) =>
    fileInSandbox(request, { sandbox, access: judged, programs: MAC_PROGRAMS })
  return { ...disk, access, ask, relaxed }
}

describe.skipIf(lacks('bwrap'))('a file request', () => {
  test('is kept out by the system where the path was judged before it led there', async () => {
    const { at, access, ask } = await mac({ a: 'a' })
    const unjudged = { ...access, protected: [], autorun: { paths: [], patterns: [], containers: [] } }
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
      const answer = await ask(request, unjudged).catch((error: unknown) => error)
      expect.soft(answer, `${request.operation} ${request.path}`).toMatchObject({ name: 'HostPathError' })
    }
    expect(state()).toBe(before)
  })

  test('is told why, also of a link to what nobody there can see', async () => {
    const { at, ask } = await mac({})
    symlinkSync(at('app/data'), at('link'))
    for (const path of ['~/app/data/key', '~/link/key']) {
      await expect(ask({ operation: 'read', path })).rejects.toThrow(texts.protectedPath(path))
    }
    await expect(ask({ operation: 'write', path: '~/link' })).rejects.toThrow(texts.protectedPath('~/link'))
    await expect(ask({ operation: 'read', path: '~' })).rejects.toThrow(texts.notAFile('~'))
  })

  test('may write where things run later only for the sake of a folder: a repository, or one in ~/.config', async () => {
    const { ask, at, relaxed } = await mac({ a: '', 'proj/.git/hooks/run': '' })
    await ask({ operation: 'copy', path: '~/a', to: '~/b' })
    await ask({ operation: 'copy', path: '~/proj', to: '~/second' })
    await ask({ operation: 'trash', path: '~/second' })
    expect(existsSync(at('.Trash/second/.git/hooks/run'))).toBe(true)
    await ask({ operation: 'create_directory', path: '~/.config/app' })
    expect(relaxed).toEqual([false, true, true, true])
  })
})
