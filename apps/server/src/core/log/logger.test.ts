import { rmSync } from 'node:fs'
import { expect, test } from 'vitest'
import { captureLog } from '../../../test/log.ts'
import { backgroundFailure, log } from './logger.ts'

const timestamp = expect.stringMatching(/^\d{4}-.*\.\d{3}Z$/)

test('every line reaches the file redacted, and all but info the console too', () => {
  const { lines, printed } = captureLog()
  log('info', 'started')
  log('warn', 'sent Bearer abc', { token: 'abc', n: 1 })

  const warning = { timestamp, level: 'warn', message: 'sent [redacted]', token: '[redacted]', n: 1 }
  expect(lines()).toEqual([{ timestamp, level: 'info', message: 'started' }, warning])
  expect(printed.mock.calls).toEqual([[warning]])
})

test('a file that cannot be written fails nobody', () => {
  const { folder, printed } = captureLog()
  rmSync(folder, { recursive: true })
  log('error', 'lost')
  backgroundFailure('lost', new Error())
  expect(printed).toHaveBeenCalledTimes(2)
})

const failure = Object.assign(new TypeError('GET https://a.example/?q=private failed'), { code: 'E_NET' })
const at = expect.arrayContaining([expect.stringContaining('logger.test.ts')])

test.each([
  ['no message unless asked', failure, false, { error: 'TypeError', at, code: 'E_NET' }],
  ['no URL in a message', failure, true, { error: 'TypeError', at, code: 'E_NET', message: 'GET [url] failed' }],
  ['only the start of a long one', new Error('x'.repeat(600)), true, { error: 'Error', at, message: 'x'.repeat(500) }],
  ['no code that is prose', Object.assign(new Error(), { code: 'dear diary' }), false, { error: 'Error', at }],
  ['nothing of a thrown text', 'private', true, { error: 'Background operation failed' }],
  [
    'the first eight causes, nested ones opened',
    new AggregateError([new AggregateError([failure]), ...Array(11).fill(new Error())]),
    false,
    {
      error: 'AggregateError',
      at,
      causes: [{ error: 'TypeError', at, code: 'E_NET' }, ...Array(7).fill({ error: 'Error', at })],
    },
  ],
])('a background failure records %s', (_, error, withMessage, expected) => {
  const { lines } = captureLog()
  backgroundFailure('tidy up', error, withMessage)
  expect(lines()).toEqual([{ level: 'error', timestamp, context: { phase: 'tidy up' }, ...expected }])
})

test('of its calls an error names the innermost five, by their place in the program, and nothing of its message', () => {
  const { lines } = captureLog()
  const fail = (depth: number): never => {
    if (depth === 0) throw new Error('for Ann\n    at her address\n    at home')
    return fail(depth - 1)
  }
  try {
    fail(10)
  } catch (error) {
    backgroundFailure('tidy up', error)
  }
  const call = expect.stringMatching(/^fail \(apps\/server\/src\/core\/log\/logger\.test\.ts/)
  expect(lines()).toMatchObject([{ at: Array(5).fill(call) }])
})
