/*
 * Runs `VoiceModel` against a local HTTP site with two tiny files in place of the real ones. A
 * file's expected size and digest are worked out from its own address, so a site that echoes the
 * address serves it correctly. The tests look at the requests, the progress and what is left in
 * the folder.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import type { RequestListener } from 'node:http'
import { join } from 'node:path'
import { sha256Hex } from '@assistant/server/core/util/hash'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../server/test/config.ts'
import { site } from '../../test/site.ts'
import { VoiceModel } from './model.ts'

/** Each file's content is its address. */
const file = (name: string) => ({ name, size: name.length + 1, sha256: sha256Hex(`/${name}`) })

async function model(answer: RequestListener, stallMs?: number) {
  const { url, asked } = await site(answer)
  const folder = temporaryFolder()
  const files = [file('model'), file('projector')] as const
  return { folder, asked, model: new VoiceModel({ folder, fetch, baseUrl: `${url}/`, files, stallMs }) }
}

test('callers share one download of what is missing, after which the old model goes', async () => {
  const { model: voice, folder, asked } = await model((request, response) => response.end(request.url))
  // Six bytes, as many as "/model" has, so the file counts as present though its content differs.
  // Only the projector is fetched, and the total is 6 + 10 = 16.
  writeFileSync(join(folder, 'model'), 'length')
  writeFileSync(join(folder, 'fsmn-vad.gguf'), '')
  expect(voice.status()).toMatchObject({ ready: false, bytes: 16 })

  const [first, second] = [vi.fn(), vi.fn()]
  await Promise.all([voice.download(first), voice.download(second)])
  await voice.download()

  expect(asked).toEqual(['/projector'])
  // The file already present reports (6, 16) and the fetched one (16, 16). The third call adds
  // nothing, since the listeners are dropped when a download ends.
  for (const { mock } of [first, second]) expect(mock.calls.flat()).toEqual([6, 16, 16, 16])
  expect(readdirSync(folder).sort()).toEqual(['model', 'projector'])
  expect(voice.status().ready).toBe(true)
})

// "/wrong" is as long as "/model", so only the digest can tell them apart. The last two cases
// stall before the answer and in the middle of the body.
test.for<[string, RequestListener, number?]>([
  ['失败(HTTP 404)', (_request, response) => response.writeHead(404).end()],
  ['不完整', (_request, response) => response.end('/wrong')],
  ['卡住了', () => {}, 200],
  ['卡住了', (_request, response) => response.write('/mo'), 200],
])('"%s" leaves no file behind (%#)', async ([failure, answer, stallMs]) => {
  const { model: voice, folder } = await model(answer, stallMs)
  await expect(voice.download()).rejects.toThrow(`语音模型下载${failure},再点一次重下`)
  expect(readdirSync(folder)).toEqual([])
})
