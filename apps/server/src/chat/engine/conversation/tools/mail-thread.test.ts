/*
 * Checks how a thread of mails is cut down for a model: threads are built from plain bodies, run
 * through `readableThread`, and judged by the bodies left and the `truncated` flag. Lengths are to
 * be read against the limits there, 12,000 characters a body and 200 a quote.
 */
import { expect, test } from 'vitest'
import { readableThread } from './mail-thread.ts'

const quoted = (text: string) => text.replace(/^/gm, '> ')
const filled = (words: string, length: number) => words + '。'.repeat(length - words.length)
const read = (thread: readonly string[]) => {
  const { messages, truncated } = readableThread(thread.map((body) => ({ body })))
  return { bodies: messages.map(({ body }) => body), truncated }
}

/** Each answers the one before and quotes all of it. */
function correspondence(count: number, length: number): string[] {
  const mails: string[] = []
  for (let number = 1; number <= count; number++) {
    const [last] = mails.slice(-1)
    mails.push(filled(`第 ${number} 封`, length) + (last ? `\n\n某人写道：\n${quoted(last)}` : ''))
  }
  return mails
}

test('a thread that fits is read as it is', () => {
  const thread = correspondence(8, 300)
  expect(read(thread)).toEqual({ bodies: thread, truncated: false })
})

test('of a longer one the quotes are shortened, and the newest mails are read', () => {
  const long = correspondence(18, 300)
  expect(long.join('').length).toBeGreaterThan(40_000)
  // Shortened quotes don't count as truncation: all 18 mails are there, none over 12,000.
  expect(read(long)).toMatchObject({ truncated: false, bodies: { length: 18, 17: expect.stringMatching(/^第 18 封/) } })

  // Should five mails come back, the first is mail 5, and its quote of mail 4 keeps far more than
  // 60 characters at each end.
  const longer = read(correspondence(9, 6000))
  expect([longer.truncated, JSON.stringify(longer).length < 40_000]).toEqual([true, true])
  expect(longer.bodies.at(-1)).toMatch(/^第 9 封。+\s+某人写道：\n> 第 8 封。+…[。>\s]+$/)
  // The mail that the oldest one quotes isn't there.
  expect(longer.bodies[0]).toContain(`> 第 ${9 - longer.bodies.length} 封${'。'.repeat(1000)}`)
})

test('a remark follows the quote that it is about', () => {
  const draft = filled('草稿', 11_000)
  const [cut, stays] = [filled('第一段', 300), filled('第二段', 300)].map(quoted)
  // At about 11,600 characters this mail is below the limit for one body; the three drafts beside
  // it force the shortening. Without the blank line the first two quotes would be shortened as
  // one.
  const remarks = `${quoted(draft)}\r\n\r\n${cut}\r\n这段删掉\r\n${stays}\r\n这段留着\r\n> 几点？\r\n三点`
  const edited = read([draft, draft, draft, remarks]).bodies.at(-1)
  expect(edited).toMatch(/^> 草稿。+…。+\s+> 第一段。+…。+\s+这段删掉\s+> 第二段。+…。+\s+这段留着\s+> 几点？\s+三点$/)
})

test('an answer below a long quote is read, also in a mail that stands alone', () => {
  // Beside 6 characters of answer, 11,994 are left for one quote: half of that less 1 keeps 5,996
  // at each end, 11,999 in all with the ellipsis.
  const answer = `${quoted(filled('意见', 20_000))}\n改到 9 号`
  expect(read([answer])).toEqual({
    bodies: [expect.stringMatching(/^> 意见。{3000,}…。{3000,}\s+改到 9 号$/)],
    truncated: true,
  })
  const answers = `${quoted(filled('一', 9000))}\n好\n${quoted(filled('二', 9000))}\n不行`
  expect(read([answers, '收到']).bodies[0]).toMatch(/^> 一。+…。+\s+好\s+> 二。+…。+\s+不行$/)
})

test("a stranger's mail of a million quotes is read at once", () => {
  const began = performance.now()
  // One block of 500,000 lines, then 200,000 blocks parted by blank lines.
  for (const line of ['>\r', '> a\n\n']) {
    expect(read([line.repeat(1_000_000 / line.length), '好的']).bodies.at(-1)).toBe('好的')
  }
  expect(performance.now() - began).toBeLessThan(20_000)
})
