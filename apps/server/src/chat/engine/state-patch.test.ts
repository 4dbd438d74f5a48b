/*
 * Checks that a patch yields a new state without touching its arguments, and that an operation
 * which is malformed or has no place to apply throws.
 */
import { expect, test } from 'vitest'
import { applyStatePatch } from './state-patch.ts'

test('answers a new state and changes neither the old one nor the patch', () => {
  const state = { n: 1 }
  const delta = [
    { op: 'add', path: '/list', value: [] },
    { op: 'add', path: '/list/-', value: 'a' },
  ]
  expect(applyStatePatch(state, delta)).toEqual({ n: 1, list: ['a'] })
  // The second operation appends to the very list that the first one adds, so an uncopied `[]`
  // would read `['a']` here.
  expect([state, delta[0]?.value]).toEqual([{ n: 1 }, []])
})

test.each([
  { op: 'replace', path: '/missing', value: 1 },
  { op: 'remove', path: '/list/3' },
  { op: 'add', path: '/a/b', value: 1 },
  { op: 'add', path: '/__proto__/polluted', value: 1 },
  { op: 'shuffle', path: '/list' },
])('refuses %j', (operation) => {
  expect(() => applyStatePatch({ list: [] }, [operation])).toThrow()
})
