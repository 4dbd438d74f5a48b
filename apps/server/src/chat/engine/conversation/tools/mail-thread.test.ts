import { describe, expect, test } from 'vitest'
import { readableThread } from './mail-thread.ts'

const quoted = (text: string) => text.replace(/^/gm, '> ')
const filled = (words: string, length: number) => words + '。'.repeat(length - words.length)
const bodies = (thread: readonly string[]) => {
  const { messages, truncated } = readableThread(thread.map((body) => ({ body })))
  return { bodies: messages.map(({ body }) => body), truncated }
}

/** Each answers the one before and quotes all of it, in lines of another length. */
function correspondence(count: number, length = 300): string[] {
  const mails: string[] = []
  for (let number = 1; number <= count; number++) {
    const [last] = mails.slice(-1)
    const quote = last && `\n\n某人写道：\n${quoted(last.replace(/(。{70})/g, '$1\n'))}`
    mails.push(filled(`第 ${number} 封`, length) + (quote ?? ''))
  }
  return mails
}

describe('a long thread', () => {
  test('is read to its newest mail, with every text once', () => {
    const thread = correspondence(18)
    expect(thread.join('').length).toBeGreaterThan(40_000)
    const read = bodies(thread)
    expect(read.truncated).toBe(false)
    expect(read.bodies.map((body) => body.match(/第 \d+ 封/g))).toEqual(thread.map((_, at) => [`第 ${at + 1} 封`]))
  })

  test('that holds too much loses its oldest mails, and what was quoted of them is back', () => {
    const thread = correspondence(9, 6000)
    const read = bodies(thread)
    const [oldest, ...others] = read.bodies
    expect([read.truncated, JSON.stringify(read).length < 40_000]).toEqual([true, true])
    expect(read.bodies.at(-1)).toMatch(/^第 9 封/)
    expect(oldest).toContain(`> 第 ${9 - read.bodies.length} 封`)
    expect(others.join('')).not.toContain('>')
  })
})

test.each([
  ['a quote of a mail that is not in the thread', [filled('早', 300), quoted(filled('别处', 300))]],
  ['a short quote above its answer', ['周三还是周四？\n几点？', '> 周三还是周四？\n周四\n> 几点？\n三点']],
  ['a quote of what a long mail has behind its cut', [filled('长', 13_000), quoted(filled('', 12_500))]],
])('%s stays', (_, thread) => {
  expect(bodies(thread).bodies.at(-1)).toBe(thread.at(-1)?.slice(0, 12_000))
})

test('an answer below a long quote is read', () => {
  const long = filled('长', 11_000)
  expect(bodies([long, `${quoted(long)}\r\n\r\n${quoted(filled('另', 2000))}\r\n好的`]).bodies.at(-1)).toMatch(/好的$/)
})

test("a stranger's mails of one repeated letter are compared at once", () => {
  const quote = `${quoted('a'.repeat(11_900))}\n\n`
  const nearly = quoted(`${'a'.repeat(100_000)}b${'a'.repeat(300_000)}`)
  const began = performance.now()
  expect(bodies([quote, quote.repeat(50), nearly]).bodies).toHaveLength(3)
  expect(performance.now() - began).toBeLessThan(3000)
})
