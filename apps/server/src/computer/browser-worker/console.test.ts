/*
 * Drives the console page in a real Chromium against a small server, which notes each posted event
 * and answers through `answers`. It is one long test whose steps build on each other: events are
 * sent, one is refused and repeated, then the preview fails in three ways and recovers.
 */
import { expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { launchChromium } from '../../../test/chromium.ts'
import { lacks } from '../../../test/programs.ts'
import { Hold } from '../../../test/provider.ts'
import { served } from '../../../test/sites.ts'
import { onSocket } from '../../../test/socket.ts'
import { browserConsole } from './console.ts'

const texts = zhCN.computerErrors.browserConsole
/**
 * Generous, as the page refreshes by its own timer.
 */
const PATIENTLY = { timeout: 120_000 }

test.skipIf(lacks('chromium'))('the console sends what the user does, and tells what goes wrong', async () => {
  // The body's padding takes 12 pixels on each side, leaving 640 for the picture, half of the 1280
  // that the page reckons with. A click at 320, 200 is thus sent as 640, 400.
  const page = await (await launchChromium()).newPage({ viewport: { width: 664, height: 900 } })
  const picture = await page.screenshot()
  const events: unknown[] = []
  const answers = { preview: () => served(picture, 'image/png'), input: async () => Response.json({ ok: true }) }
  // A copy, since `answers` is changed below and has to be restored.
  const working = { ...answers }
  const { url } = await onSocket(async (request) => {
    if (request.url.includes('/preview')) return answers.preview()
    // Put into the script unescaped, this address would end it early.
    if (request.method === 'GET') return served(browserConsole('/preview?</script><!--'), 'text/html')
    events.push(await request.json())
    return answers.input()
  })
  const shows = (selector: string, text: string) => expect.poll(() => page.textContent(selector), PATIENTLY).toBe(text)
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const field = page.getByLabel(texts.textLabel)

  await page.goto(url)
  await shows('[role=status]', texts.live)
  // The picture is shown at half its size.
  await page.getByAltText(texts.screen).click({ position: { x: 320, y: 200 } })
  await press(texts.delete)
  await press(texts.up)
  await expect
    .poll(() => events, PATIENTLY)
    .toEqual([
      { type: 'click', x: 640, y: expect.toSatisfy((y) => Math.abs(y - 400) <= 2) },
      { type: 'key', key: 'Backspace' },
      { type: 'scroll', deltaY: -600 },
    ])

  // Holds the answer back, so that the state during sending can be observed.
  const posting = new Hold()
  answers.input = () => posting.wait().then(() => Response.json({ error: '<b>页面说不行</b>' }, { status: 502 }))
  await field.fill('你好')
  await press(texts.send)
  await posting.reached
  await shows('[role=status]', texts.updating)
  expect(await page.getByRole('button', { name: texts.enter }).isDisabled()).toBe(true)
  posting.release()
  await shows('[role=status]', texts.live)
  // The refresh after sending clears only the preview's own errors, so this one stays beside the
  // live status.
  await shows('[role=alert]', '<b>页面说不行</b>')
  expect(await field.inputValue()).toBe('你好')

  answers.input = working.input
  await press(texts.send)
  await expect.poll(() => field.inputValue(), PATIENTLY).toBe('')
  // The refused attempt and the repeated one both reached the server.
  expect(events.slice(3)).toEqual(Array(2).fill({ type: 'text', text: '你好' }))

  for (const [preview, error] of [
    [() => new Response(null, { status: 401 }), texts.expired],
    [() => new Response(null, { status: 502 }), texts.disconnected],
    [() => new Response('no picture'), texts.previewFailed],
  ] as const) {
    answers.preview = preview
    await press(texts.refresh)
    await shows('[role=alert]', error)
    await shows('[role=status]', texts.offline)
  }
  // The timer brings it back by itself.
  answers.preview = working.preview
  await shows('[role=alert]', '')
  await shows('[role=status]', texts.live)
})
