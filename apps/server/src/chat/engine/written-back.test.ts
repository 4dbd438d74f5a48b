/*
 * Checks that text written back by a model gets the keys that were hidden from it, and that it is
 * refused where a gap can't be told for sure. Lines are matched by how they look with keys masked,
 * never by their position. Notes tell the model what became of the placeholders.
 */
import { expect, test } from 'vitest'
import { rememberSecret } from '#core/log/redact.ts'
import { editWithoutGaps, withoutGaps } from './written-back.ts'

const KEY = 'sk-abcdefghijklmnop'
const fill = (text: string, original?: string) => withoutGaps(text, async () => original)

test('a text that was read with its keys hidden gets them back, in whatever order its lines now stand', async () => {
  // This key spans two lines, but the model sees a single `[redacted]` for it, so one written line
  // brings back two.
  rememberSecret('first line\nzq-second-line')
  const original = `URL=x\r\nTOKEN=${KEY}\r\nPORT=3000\r\nPEM="first line\nzq-second-line"\r\n`
  const written = 'PEM="[redacted]"\nPORT=4000\nTOKEN=[redacted]\r\nURL=x\n'
  expect(await fill(written, original)).toEqual({
    text: `PEM="first line\nzq-second-line"\nPORT=4000\nTOKEN=${KEY}\r\nURL=x\n`,
    note: expect.stringContaining('密钥还在里面'),
  })
})

test('a line may move to another place in its list', async () => {
  const original = `{"a": {\n  "key": "${KEY}",\n  "name": "x"\n}}`
  // The key's line is indented by four spaces instead of two and has lost its comma. Matching
  // ignores both.
  const { text } = await fill('{\n  "a": {\n    "name": "x",\n    "key": "[redacted]"\n  }\n}', original)
  expect(JSON.parse(text)).toEqual({ a: { name: 'x', key: KEY } })
})

// The second row matches neither line exactly, and without indentation it matches both, with
// different keys. Picking either one could write the wrong key.
test.each([
  ['a changed line', 'KEY=[redacted]', `TOKEN=${KEY}`],
  ['a line that may stand for two others', 'token: [redacted]', `  token: ${KEY}\n    token: ${KEY}2`],
  ['a line that stood for two keys', 'token: [redacted]', `token: ${KEY}\ntoken: ${KEY}2`],
])('%s is refused, without a word of the key', async (_, written, original) => {
  const refusal = await fill(written, original).catch((error: Error) => error.message)
  expect(refusal).toContain('一字不改地照抄')
  expect(refusal).not.toContain(KEY)
})

test.each([
  ['there is no original', undefined],
  ['the original hides nothing, and has the word itself', 'TOKEN=[redacted]'],
])('the text stays as it is when %s, and is told to be no key', async (_, original) => {
  expect(await fill('TOKEN=[redacted]', original)).toEqual({
    text: 'TOKEN=[redacted]',
    note: expect.stringContaining('不是密钥'),
  })
})

test('a passage to be changed is found by what the model sees of it, unless that may be two', async () => {
  const edit = { find: 'KEY=[redacted]', replace: 'KEY=new' }
  const found = async (original: string) => (await editWithoutGaps(edit, async () => original)).find
  // Both places hold the same key, so the passage is certain even though it occurs twice. With two
  // different keys it stays as the model wrote it.
  expect(await found(`A_KEY=${KEY}\nB_KEY=${KEY}`)).toBe(`KEY=${KEY}`)
  expect(await found(`A_KEY=${KEY}\nB_KEY=${KEY}2`)).toBe(edit.find)
})

test('the name of a saved key is told to be no key', async () => {
  expect((await fill(`KEY='\${MCP_SHOP_KEY_1}'`)).note).toContain('只是密钥的名字')
  // Without a placeholder in the written text the original is never read, so the key in it brings
  // no note.
  expect((await fill('PORT=1', `TOKEN=${KEY}`)).note).toBeUndefined()
})
