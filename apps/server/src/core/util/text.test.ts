/*
 * Cuts 'a😀b', four UTF-16 units long, from both ends; at 2 units both cuts would split the emoji.
 */
import { expect, test } from 'vitest'
import { head, tail } from './text.ts'

test.each([
  [0, '', ''],
  [2, 'a', 'b'],
  [3, 'a😀', '😀b'],
  [9, 'a😀b', 'a😀b'],
])('a cut at %i units keeps an emoji whole', (units, start, end) => {
  expect([head('a😀b', units), tail('a😀b', units)]).toEqual([start, end])
})
