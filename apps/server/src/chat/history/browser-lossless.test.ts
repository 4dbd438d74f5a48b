/*
 * Sends browser snapshots through an encoder that makes them smaller and a decoder that restores
 * them, and compares the results as exact JSON text. A later message may lean on an earlier one,
 * for a whole snapshot or for a single long string, so the order of the list matters. A second,
 * independent reader checks that the encoded form can be understood without the decoder. The
 * remaining tests settle which results are encoded at all and which damaged encodings are refused.
 */
import { describe, expect, test } from 'vitest'
import { sha256Hex } from '#core/util/hash.ts'
import { type Content, textOf } from '../messages/content.ts'
import type { ChatMessage } from '../messages/types.ts'
import { decodeBrowserMessages, encodeBrowserMessages } from './browser-lossless.ts'

const TITLE = '一个很长很长的网页标题，它在前后每一次观察里都一模一样'

/**
 * The many targets of one shape give the encoder something to save. `extra` comes last, so it can
 * also overwrite a field.
 */
function page(snapshotId: string, extra: object = {}, nodes = 60) {
  const axTargets = Array.from({ length: nodes }, (_, index) => ({
    backendNodeId: index,
    frameGeneration: 1,
    ignored: false,
  }))
  return { snapshotId, documentKey: 'doc', title: TITLE, axTargets, ...extra }
}

const json = JSON.stringify
/**
 * No assistant message calls these tools. Where the tool's name matters, a test adds a call with
 * the id `c0`.
 */
const results = (...contents: Content[]): ChatMessage[] =>
  contents.map((content, index) => ({ id: `r${index}`, role: 'tool', toolCallId: `c${index}`, content }))
const texts = (messages: ChatMessage[]) => messages.map(({ content }) => textOf(content, ''))
const encodings = (messages: ChatMessage[], deduplicate?: boolean) =>
  texts(encodeBrowserMessages(messages, deduplicate).messages).map((text) => JSON.parse(text))

/** Reads as a model would: by nothing but what the guidance says. */
function readByGuidance(messages: ChatMessage[]): string[] {
  // Both maps live across messages, because a reference points back to something that an earlier
  // message introduced.
  const shared = new Map<string, string>()
  const snapshots = new Map<string, string>()
  return texts(messages).map((text) => {
    const { format, contentHash, keys, shapes, strings, data } = JSON.parse(text)
    if (format === undefined) return text
    if (format.endsWith('snapshot.ref.v3')) return snapshots.get(contentHash) ?? 'nothing to refer to'
    // An entry of `strings` is a bare text for this message alone, an `id` with its text to be
    // remembered, or a `ref` to one remembered before.
    for (const entry of strings) if (entry.id) shared.set(entry.id, entry.text)
    const read = (value: unknown): unknown => {
      // `~0` stands for the first entry of `strings`. A text that itself begins with a tilde has
      // it doubled, so `~~0` reads as `~0`.
      if (typeof value === 'string' && value.startsWith('~')) {
        if (value.startsWith('~~')) return value.slice(1)
        const entry = strings[value.slice(1)]
        return typeof entry === 'string' ? entry : shared.get(entry.ref ?? entry.id)
      }
      if (Array.isArray(value)) return value.map(read)
      if (typeof value !== 'object' || value === null) return value
      // `r` picks a shape, which lists the numbers of the keys, and `v` holds the values in that
      // order. With keys `a` and `b` and the shape `[0, 1]`, the values `[5, 6]` read as `{a: 5,
      // b: 6}`.
      const { r, v } = Object(value)
      // `Object.fromEntries` makes `__proto__` a key of its own, where an assignment would set the
      // prototype and lose it.
      return Object.fromEntries(shapes[r].map((key: number, index: number) => [keys[key], read(v[index])]))
    }
    const snapshot = json(read(data))
    snapshots.set(contentHash, snapshot)
    return snapshot
  })
}

describe('nothing is lost', () => {
  // Parsed from text because `__proto__` in an object literal would set the prototype. The rest
  // imitates the encoding's own marks or is hard to carry: tildes, objects with `r` and `v`, half
  // an emoji, an empty key.
  const awkward = JSON.parse(`{
    "__proto__": {"constructor": "toString"}, "": {}, "2": [], "a,b": [[null, -1.5e-7, true]],
    "tildes": ["~", "~~", "~0", "~word", "~${TITLE}", "~${TITLE}"], "half": "\\ud83d \\u0000",
    "lookalikes": [{"r": 0, "v": []}, {"o": [0, 1]}, {"ref": "s0"}]
  }`)
  // The second hides its snapshot one level down, and the third repeats the first word for word.
  const originals = [page('a', { awkward }), { ok: true, page: page('b', { awkward }) }, page('a', { awkward })].map(
    (value) => json(value),
  )

  test.each([true, false])('with de-duplication %s', (deduplicate) => {
    const { messages, changed } = encodeBrowserMessages(results(...originals), deduplicate)
    expect(changed).toBe(3)
    expect(readByGuidance(messages)).toEqual(originals)
    expect(texts(decodeBrowserMessages(messages))).toEqual(originals)
  })

  // The brackets and quotes inside this string would mislead a search for the end of the JSON that
  // only counted brackets.
  const snapshot = json(page('a', { tricky: '}] \\" {\\' }))
  const picture = { type: 'image' as const, source: { type: 'data' as const, value: 'AAAA' } }
  test.each<[string, Content]>([
    ['notes around it', ` \n${snapshot}\n注意：{页面已跳转}`],
    ['a list of parts', [{ type: 'text', text: snapshot }, picture]],
    ['parts kept as JSON', json([{ type: 'text', content: snapshot }, { type: 'resource' }, picture])],
  ])('of a snapshot with %s, nor of its repetition', (_, content) => {
    const { messages, changed } = encodeBrowserMessages(results(content, content))
    expect(changed).toBe(2)
    expect(json(messages)).not.toContain('frameGeneration\\":')
    expect(decodeBrowserMessages(messages)).toEqual(results(content, content))
  })
})

test('a repeated snapshot becomes a reference that can still be acted on', () => {
  // Only the button has an index to act on, so it alone appears among the targets, without its
  // `x`.
  const elements = [{ name: '搜索', index: 7, x: 1, role: 'button' }, { role: 'text' }, null]
  const text = json(page('a', { tabId: 3, elements }))
  const [full, reference] = texts(encodeBrowserMessages(results(text, text)).messages)
  // The hash is taken of the exact original text. A reference carries this outline and no data,
  // which is still enough to choose a target.
  const outline = `"snapshotId":"a","tabId":3,"documentKey":"doc","actionTargets":[{"n":7,"role":"button","name":"搜索"}],"contentHash":"${sha256Hex(text)}"`
  expect(full).toContain(`{"format":"orvanel.browser.snapshot.v3",${outline},"keys":["snapshotId",`)
  expect(reference).toBe(`{"format":"orvanel.browser.snapshot.ref.v3",${outline}}`)
})

test.each([
  [true, [[{ id: 's0', text: TITLE }], [{ ref: 's0' }, { id: 's1', text: `${TITLE}2` }]]],
  [false, [[], [`${TITLE}2`]]],
])('with de-duplication %s the long texts are tabled as %j', (deduplicate, tables) => {
  // With de-duplication the title is tabled in the first message and referred to in the second.
  // Without it, only a text that occurs twice within one message is worth a table entry.
  const list = results(json(page('a')), json(page('b', { twice: [`${TITLE}2`, `${TITLE}2`] })))
  // Encodes the same messages with the opposite setting first, so that anything remembered from
  // that run would show in this one.
  encodeBrowserMessages(list, !deduplicate)
  expect(encodings(list, deduplicate).map(({ strings }) => strings)).toEqual(tables)
})

test('a snapshot that does not get smaller leaves nothing to refer to', () => {
  // 700 characters of three bytes each are well over the 2048 bytes that make a result worth a
  // try, but nothing in them repeats.
  const dense = json(page('a', { text: '字'.repeat(700) }, 0))
  const [first, again, next] = encodings(results(dense, dense, json(page('b'))))
  expect([json(first), json(again)]).toEqual([dense, dense])
  // The title is introduced here with its text. A `ref` would point to a message that went out
  // unencoded and never named it.
  expect(next.strings).toEqual([{ id: 's0', text: TITLE }])
})

test('a result is encoded anew when what stood before it has changed', () => {
  const originals = ['a', 'b', 'a', 'c'].map((id) => json(page(id, { url: id.repeat(30) })))
  const list = results(...originals)
  // The same message objects come back in other company: `slice(1)` takes away the first `a`, so
  // the later one can no longer refer to it and must be written in full.
  for (const kept of [list.slice(0, 2), list, list, list.slice(1), list.slice(2), list, list.toSpliced(1, 1)]) {
    const encoded = encodeBrowserMessages(kept)
    expect(readByGuidance(encoded.messages)).toEqual(texts(kept))
    // Clones are new objects, so nothing remembered for the old ones can help. Both ways must give
    // the same encoding.
    expect(encoded).toEqual(encodeBrowserMessages(structuredClone(kept)))
  }
})

describe('what is encoded', () => {
  // Pads with spaces after the JSON, which leave the snapshot valid. The Chinese title makes the
  // byte count larger than the character count.
  const padded = (bytes: number) => {
    const text = json(page('a', {}, 30))
    return text + ' '.repeat(bytes - Buffer.byteLength(text))
  }
  const snapshot = json(page('a'))

  test.each([
    ['2048 bytes in fewer characters', 'browser_read', padded(2048), 1],
    ['2047 bytes', 'browser_read', padded(2047), 0],
    ["the desktop's browser", 'cu_browser_read', snapshot, 1],
    ['another tool', 'read_browser_file', snapshot, 0],
    ['no snapshot', 'browser_read', json(page('a', { documentKey: 1 })), 0],
    ['JSON that breaks off', 'browser_read', snapshot.slice(0, -1), 0],
    ['words before the JSON', 'browser_read', `结果：${snapshot}`, 0],
    ['endless nesting', 'browser_read', `${snapshot.slice(0, -1)},"deep":${'['.repeat(1e5)}${']'.repeat(1e5)}}`, 0],
  ])('%s', (_, name, content, changed) => {
    // The user's message holds a snapshot as well, yet the count never includes it: only results
    // of tools are encoded.
    const list: ChatMessage[] = [
      { id: 'words', role: 'user', content: snapshot },
      { id: 'call', role: 'assistant', toolCalls: [{ id: 'c0', type: 'function', function: { name, arguments: '' } }] },
      ...results(content),
    ]
    const encoded = encodeBrowserMessages(list)
    expect(encoded.changed).toBe(changed)
    // An unchanged list is handed back as the same array, not as an equal copy.
    expect(encoded.messages === list).toBe(changed === 0)
  })
})

describe('decoding', () => {
  const contentHash = sha256Hex('{"a":"x"}')
  // In this older form an object is a flat list of key numbers and values, so `{o: [0, '~0']}`
  // reads as `{a: 'x'}`.
  const full = {
    format: 'orvanel.browser.snapshot.v2',
    contentHash,
    keys: ['a'],
    strings: ['x'],
    shapes: [[0]],
    data: { o: [0, '~0'] },
  }

  test('reads the older format', () => {
    const list = results(json(full), json({ format: 'orvanel.browser.snapshot.ref.v2', contentHash }), '{"a":1}', '无')
    expect(texts(decodeBrowserMessages(list))).toEqual(['{"a":"x"}', '{"a":"x"}', '{"a":1}', '无'])
  })

  // Each row spoils one field of a sound snapshot. In the last one everything can be resolved, but
  // it gives `{"a":"y"}`, which only the hash can tell from the original.
  test.each([
    [{ format: 'orvanel.browser.snapshot.ref.v3' }, 'missing browser snapshot dependency'],
    [{ strings: [{ ref: 's0' }] }, 'missing browser dictionary dependency'],
    [{ strings: [] }, 'missing browser string'],
    [{ keys: [] }, 'missing browser key'],
    [{ data: { o: [0] } }, 'invalid browser object'],
    [{ data: { r: 0, v: [] } }, 'invalid browser shape'],
    [{ data: { r: 1, v: ['x'] } }, 'invalid browser shape'],
    [{ data: { r: 0, v: ['y'] } }, 'browser snapshot hash mismatch'],
  ])('refuses %j', (damage, reason) => {
    expect(() => decodeBrowserMessages(results(json({ ...full, ...damage })))).toThrow(reason)
  })
})
