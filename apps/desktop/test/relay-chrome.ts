/** What dials into the older relay in tests: a socket that plays the extension, or Chromium with a stand-in for it. */
import { once } from 'node:events'
import { cp, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { onTestFinished } from 'vitest'
import { WebSocket } from 'ws'
import { findProgram } from '../../server/test/programs.ts'
import { EXTENSION_ID } from '../src/browser/channel.ts'
import { EXTENSION_SOURCE } from '../src/browser/extension-files.ts'
import { EXTENSION_VERSION } from '../src/browser/legacy/relay.ts'

export interface RelayRequest {
  id: number
  method: string
  params: unknown[]
}

export function endpointOf(connectPage: string): string {
  return new URL(connectPage).searchParams.get('endpoint') ?? ''
}

/** Greets, and replies with what `answer` returns or throws; not at all when that is `undefined`. */
export async function dialIn(connectPage: string, greeting = {}, answer = (_request: RelayRequest): unknown => null) {
  const socket = new WebSocket(endpointOf(connectPage), { origin: `chrome-extension://${EXTENSION_ID}` })
  const requests: RelayRequest[] = []
  const closed = once(socket, 'close').then(([code, reason]) => `${code} ${reason}`)
  const tell = (method: string, ...params: unknown[]) => socket.send(JSON.stringify({ method, params }))
  socket.on('message', (data) => {
    const request: RelayRequest = JSON.parse(String(data))
    requests.push(request)
    if (request.method === 'extension.reload') return socket.close()
    try {
      const result = answer(request)
      if (result !== undefined) socket.send(JSON.stringify({ id: request.id, result }))
    } catch (error) {
      socket.send(JSON.stringify({ id: request.id, error: String(error) }))
    }
  })
  await once(socket, 'open')
  tell('extension.initialized', { buildId: 'b1', manifestVersion: EXTENSION_VERSION, protocolVersion: 2, ...greeting })
  return { socket, requests, closed, tell }
}

/** The folders of a session, with the stand-in as the extension's source. */
export async function sessionFolders() {
  const folder = await mkdtemp(join(tmpdir(), 'relay-chrome-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }))
  const extensionSource = join(folder, 'source')
  const { background, ...manifest } = JSON.parse(await readFile(join(EXTENSION_SOURCE, 'manifest.json'), 'utf8'))
  await cp(join(import.meta.dirname, 'relay-connect.page.js'), join(extensionSource, 'connect.js'))
  await writeFile(join(extensionSource, 'connect.html'), '<script src="connect.js"></script>')
  await writeFile(join(extensionSource, 'manifest.json'), JSON.stringify({ ...manifest, version: EXTENSION_VERSION }))
  return { extensionSource, dataDir: join(folder, 'data'), chromeRoot: join(folder, 'chrome') }
}

/** The connect page comes up in the user's own window. `asUser` evaluates a script there, with Chrome's calls at hand. */
export async function relayChrome() {
  const folders = await sessionFolders()
  const context = await chromium.launchPersistentContext(folders.chromeRoot, {
    executablePath: findProgram('chromium'),
    viewport: null,
    ignoreDefaultArgs: ['--disable-extensions'],
    args: [`--load-extension=${folders.extensionSource}`],
  })
  onTestFinished(() => context.close())
  const page = context.pages()[0] ?? (await context.newPage())
  return {
    options: { ...folders, launch: (connectPage: string) => page.goto(connectPage) },
    asUser: <T>(script: string) => page.evaluate<T>(script),
  }
}
