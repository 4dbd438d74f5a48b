/** The machine's Chromium, for tests under `skipIf(lacks('chromium'))`: as the user's browser, and as a browser worker. */
import { readFile } from 'node:fs/promises'
import { Hono } from 'hono'
import { bearerAuth } from 'hono/bearer-auth'
import { type Browser, chromium, type Page } from 'playwright-core'
import { onTestFinished } from 'vitest'
import { findProgram } from './programs.ts'
import { onSocket } from './socket.ts'

/**
 * Launches a Chromium that closes with the test, and can put one of its pages behind a small HTTP
 * server. The session routes all act on that single page: the id in the path is at most echoed,
 * never used to choose a page. Files that the page downloads collect in an array, from which one
 * route lists them and another serves their bytes. Requests need the bearer token that is returned
 * together with the server's address.
 */
type InputEvent = { type: string; x: number; y: number; text: string; key: string }

export async function launchChromium(): Promise<Browser> {
  const browser = await chromium.launch({ executablePath: findProgram('chromium') })
  onTestFinished(() => browser.close())
  return browser
}

/** As much of the worker's protocol as one page needs from its opening to a download. Yields the server's variables. */
export async function chromiumWorker(browser: Browser): Promise<Record<string, string>> {
  const token = 'the-worker-token'
  const page: Page = await browser.newPage({ viewport: { width: 1280, height: 800 }, acceptDownloads: true })
  const downloads: { id: string; name: string; size: number; mimeType: string; bytes: Buffer<ArrayBuffer> }[] = []
  // The listener is in place before a route can open a URL, so no download is missed.
  page.on('download', async (download) => {
    const bytes = await readFile(await download.path())
    const name = download.suggestedFilename()
    // The entry is added only once the file has been read whole, so a listed download can be
    // fetched at once. Ids count from `d0`, and nothing is awaited between reading the length and
    // pushing, so two downloads can't share one.
    downloads.push({ id: `d${downloads.length}`, name, size: bytes.length, mimeType: 'application/pdf', bytes })
  })
  const shown = async () => ({ url: page.url(), title: await page.title() })
  const session = async (id: string) => ({ id, ...(await shown()), status: 'active', updatedAt: new Date() })

  const worker = new Hono()
    .use(bearerAuth({ token }))
    .post('/sessions', async (c) => {
      const { id, url } = await c.req.json<{ id: string; url: string }>()
      await page.goto(url)
      return c.json(await session(id))
    })
    .get('/sessions/:id/read', async (c) =>
      c.json({ ...(await shown()), text: await page.innerText('body'), truncated: false }),
    )
    .get('/sessions/:id/screenshot', async () => new Response(await page.screenshot()))
    .post('/sessions/:id/input', async (c) => {
      const { type, x, y, text, key } = await c.req.json<InputEvent>()
      if (type === 'click') await page.mouse.click(x, y)
      // `insertText` fires only an input event, without key presses; a page that listens for keys
      // needs type `key`.
      if (type === 'text') await page.keyboard.insertText(text)
      if (type === 'key') await page.keyboard.press(key)
      return c.json(await session(c.req.param('id')))
    })
    .get('/sessions/:id/downloads', (c) =>
      c.json({ downloads: downloads.map(({ bytes, ...rest }) => rest), failures: [] }),
    )
    .get(
      '/sessions/:id/downloads/:download',
      (c) => new Response(downloads.find(({ id }) => id === c.req.param('download'))?.bytes),
    )

  const { url } = await onSocket(worker.fetch)
  return { BROWSER_WORKER_URL: url, WORKER_TOKEN: token }
}
