/*
 * Compares the whole result of `parseKey` for accepted spellings, and checks the message for each
 * refused one.
 */
import { expect, test } from 'vitest'
import { parseKey } from './keys.ts'

test.each([
  ['Return', 'Enter', 'Enter', 13, 0, '\r'],
  ['shift+Tab', 'Tab', 'Tab', 9, 8, undefined],
  ['CMD+a', 'a', 'KeyA', 65, 4, undefined],
  ['shift+a', 'A', 'KeyA', 65, 8, 'A'],
  ['ctrl+alt+7', '7', 'Digit7', 55, 3, undefined],
  ['.', '.', '', 0, 0, '.'],
  [' up ', 'ArrowUp', 'ArrowUp', 38, 0, undefined],
  ['f5', 'F5', 'F5', 116, 0, undefined],
])('%s', (given, key, code, keyCode, modifiers, text) => {
  // Modifiers add up as bits: ctrl 2 and alt 1 make the 3 of "ctrl+alt+7".
  const event = { key, code, windowsVirtualKeyCode: keyCode, nativeVirtualKeyCode: keyCode, modifiers }
  // `toEqual` ignores undefined properties, so rows without text match although `parseKey` leaves
  // `text` out.
  const down = { ...event, type: text ? 'keyDown' : 'rawKeyDown', text }
  expect(parseKey(given)).toEqual({ down, up: { ...event, type: 'keyUp' }, label: given.trim() })
})

test.each([
  ['+', 'key 不能为空'],
  ['hyper+a', '不认识的修饰键：hyper'],
  ['F13', '不认识的键：F13'],
])('refuses %s', (given, message) => {
  expect(() => parseKey(given)).toThrow(message)
})
