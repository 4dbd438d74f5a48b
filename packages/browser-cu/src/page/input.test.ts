/*
 * Runs tables of addresses and key names through both converters, matching refusals by a fragment
 * of the error message.
 */
import { expect, test } from 'vitest'
import { keyCombination, webAddress } from './input.ts'

// Digits after the colon make `localhost:3000` a host with a port, not a scheme.
test.for([
  [' example.com/a?b=c:d ', 'https://example.com/a?b=c:d'],
  ['localhost:3000/app', 'https://localhost:3000/app'],
  ['HTTP://example.com', 'HTTP://example.com'],
  ['about:blank', 'about:blank'],
])('opens %j as %s', ([given = '', address]) => {
  expect(webAddress(given)).toBe(address)
})

test.for([
  'java\nscript:alert(1)',
  'data:text/html,x',
  'view-source:https://a.test',
  'about:history',
  'blob:https://a.test/1',
])('does not open %j', (given) => {
  expect(() => webAddress(given)).toThrow('http')
})

test.for([
  ['cmd+a', 'ControlOrMeta+a'],
  ['shift+tab', 'Shift+Tab'],
  ['ctrl++', 'Control++'],
  ['return', 'Enter'],
  ['f5', 'F5'],
])('presses %s as %s', ([given = '', keys]) => {
  expect(keyCombination(given)).toBe(keys)
})

// `Enter+a` fails because only modifiers may precede the last key.
test.for([' ', '\n', ' Enter', 'NumpadEnter', 'Enter+a', 'a+Space', ''])(
  'does not press %j, which the safety policy would not know for Enter or Space',
  (given) => {
    expect(() => keyCombination(given)).toThrow('不认识')
  },
)
