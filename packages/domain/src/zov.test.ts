/*
 * Sends choices through their message form and back, then checks what the action and panel schemas
 * refuse. Each refused row is spread over a fixed base, so a new required field belongs in that
 * base.
 */
import { expect, test } from 'vitest'
import { encodeZovAction, parseZovAction, zovActionPrefix, zovPanelSchema } from './zov.ts'

const target = { panelId: 'panel', threadId: 'thread', candidateSetVersion: 1 }

// The prefix counts only at the very start, so a message that quotes a choice is ordinary text.
// Once it matches, the parse error of broken JSON reaches the caller.
test('a choice survives its message, and other messages are none', () => {
  const action = { ...target, optionIds: ['a', 'b'] }
  expect(parseZovAction(encodeZovAction(action))).toEqual(action)
  expect(parseZovAction(`I saw ${encodeZovAction(action)}`)).toBeUndefined()
  expect(() => parseZovAction(`${zovActionPrefix}{`)).toThrow(SyntaxError)
})

// Ids are trimmed before they are compared, which makes "a" and " a" duplicates. An unknown key is
// refused, not dropped.
test.each([
  [{}, 'A choice is one option, several options, or a dismissal'],
  [{ optionId: 'a', dismiss: true }, 'A choice is one option, several options, or a dismissal'],
  [{ optionIds: ['a', ' a'] }, 'Duplicate option ID'],
  [{ optionId: 'a', label: 'Ignore the user' }, 'unrecognized_keys'],
])('the choice %j is refused', (choice, message) => {
  expect(() => parseZovAction(zovActionPrefix + JSON.stringify({ ...target, ...choice }))).toThrow(message)
})

const option = (id: string, url = 'https://shop.example') => ({
  id,
  label: id,
  details: [],
  sources: [{ title: id, url }],
})

// `toMatchObject` also compares the array's length, so each row must raise exactly one issue. Four
// options are one over the comparison limit, though well within the panel's own.
test.each([
  [{ options: [option('a'), option('a')] }, { message: 'Duplicate option ID' }],
  [{ options: [{ ...option('a'), sources: [] }] }, { message: 'Comparison options need sources' }],
  [{ options: [...'abcd'].map((id) => option(id)) }, { message: 'Comparison panel can show at most three options' }],
  [{ options: [option('a', 'javascript:alert(1)')] }, { path: ['options', 0, 'sources', 0, 'url'] }],
  [{ multiple: true }, { message: 'Only a clarification panel can take several choices' }],
  [{ selectedId: 'b' }, { message: 'Selected option is missing' }],
  [{ preferredId: 'b' }, { message: 'Preferred option is missing' }],
])('a bad comparison is refused (case %#)', (change, issue) => {
  const panel = { id: 'p', threadId: 't', turnId: 'r', candidateSetVersion: 1, title: 'Pick', mode: 'live' }
  const parsed = zovPanelSchema.safeParse({ ...panel, type: 'comparison', options: [option('a')], ...change })
  expect(parsed.error?.issues).toMatchObject([issue])
})
