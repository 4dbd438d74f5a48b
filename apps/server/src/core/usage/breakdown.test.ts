import { expect, test } from 'vitest'
import { sha256Hex } from '../util/hash.ts'
import { breakdown } from './breakdown.ts'

const outline = (body: string, seen = new Set<string>()) =>
  breakdown(body, seen).map(({ kind, replay, segments }) => `${kind}${replay ? ' again' : ''} ${segments}`)

test.each([
  [{ system: 's', messages: [{ role: 'developer' }, { role: 'tool' }] }, ['system 2', 'tool 1']],
  [{ instructions: 's', input: [{ type: 'function_call_output' }, null] }, ['system 1', 'tool 1', 'conversation 1']],
  [{ contents: [{ role: 'tool', content: '{"snapshotId":1}' }] }, ['browser 1']],
  [{ input: 'hello' }, ['conversation 1']],
])('%j is made of %j', (request, parts) => {
  expect(outline(JSON.stringify(request))).toEqual([...parts, 'protocol 1'])
})

test('a body that is no JSON is all protocol', () => {
  expect(breakdown('你好', new Set())).toMatchObject([{ kind: 'protocol', bytes: 6, hash: sha256Hex('你好') }])
})

test('parts that were sent before are told from new ones', () => {
  const seen = new Set<string>()
  breakdown(JSON.stringify({ tools: [1], messages: ['一'] }), seen)
  const body = JSON.stringify({ tools: [1], messages: ['一', '二', '三'] })
  expect(outline(body, new Set(seen))).toEqual([
    'tools again 1',
    'conversation again 1',
    'conversation 2',
    'protocol 1',
  ])

  const segments = breakdown(body, seen)
  expect(segments[2]).toMatchObject({ bytes: 10, hash: sha256Hex(`${sha256Hex('"二"')}\n${sha256Hex('"三"')}\n`) })
  expect(segments.reduce((sum, { bytes }) => sum + bytes, 0)).toBe(Buffer.byteLength(body))
})
