/** Turns a key as a model writes it, such as "cmd+a", into the events of "Input.dispatchKeyEvent". */

interface Key {
  key: string
  code: string
  keyCode: number
  /** What it types. */
  text?: string
}

/**
 * Each is a separate bit, so a combination is their OR and naming one twice changes nothing.
 */
const [ALT, CONTROL, META, SHIFT] = [1, 2, 4, 8]

/** Held during a click, it makes Chrome open the link in a background tab. */
export const BACKGROUND_TAB_MODIFIER = process.platform === 'darwin' ? META : CONTROL

const MODIFIERS = new Map(
  Object.entries({ alt: ALT, option: ALT, ctrl: CONTROL, control: CONTROL, meta: META, cmd: META, command: META }),
).set('shift', SHIFT)

/**
 * F1 to F12 get 112 to 123, F5 being 112 + 4 = 116. F13 is not here, so it falls through to
 * `typed`, which refuses it for its length.
 */
const KEY_CODES = {
  ...{ Tab: 9, Escape: 27, Backspace: 8, Delete: 46, Home: 36, End: 35, PageUp: 33, PageDown: 34 },
  ...{ ArrowUp: 38, ArrowDown: 40, ArrowLeft: 37, ArrowRight: 39 },
  ...Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`F${index + 1}`, 112 + index])),
}
const NAMED_KEYS = new Map<string, Key>([
  ['enter', { key: 'Enter', code: 'Enter', keyCode: 13, text: '\r' }],
  ['space', { key: ' ', code: 'Space', keyCode: 32, text: ' ' }],
  ...Object.entries(KEY_CODES).map(([key, keyCode]) => [key.toLowerCase(), { key, code: key, keyCode }] as const),
])
/**
 * Resolved before the lookup in `NAMED_KEYS`, so the targets must be that map's lower-case names:
 * "up" becomes "arrowup".
 */
const ALIASES = new Map([
  ['return', 'enter'],
  ['esc', 'escape'],
  ...['up', 'down', 'left', 'right'].map((way) => [way, `arrow${way}`] as const),
])

export function parseKey(given: unknown) {
  const label = String(given ?? '').trim()
  // Empty pieces are dropped, so "+" alone leaves no key and is refused.
  const pieces = label.split('+').filter(Boolean)
  // Taking the key off the end leaves only modifiers in `pieces` for the reduction below.
  const name = pieces.pop()
  if (!name) throw new Error('key 不能为空')
  const modifiers = pieces.reduce((bits, piece) => bits | modifierBit(piece), 0)

  const lowerName = name.toLowerCase()
  const { key, code, keyCode, text } = NAMED_KEYS.get(ALIASES.get(lowerName) ?? lowerName) ?? typed(name, modifiers)
  const event = { key, code, windowsVirtualKeyCode: keyCode, nativeVirtualKeyCode: keyCode, modifiers }
  // A key that types something is sent as "keyDown" with its text, any other as "rawKeyDown"
  // without the property.
  const down = text ? { ...event, type: 'keyDown', text } : { ...event, type: 'rawKeyDown' }
  return { down, up: { ...event, type: 'keyUp' }, label }
}

function modifierBit(name: string): number {
  const bit = MODIFIERS.get(name.toLowerCase())
  // No modifier has the value 0, so a falsy result can only mean an unknown name.
  if (!bit) throw new Error(`不认识的修饰键：${name}`)
  return bit
}

function typed(character: string, modifiers: number): Key {
  if (character.length !== 1) throw new Error(`不认识的键：${character}`)
  const capital = character.toUpperCase()
  const family = /[a-z]/i.test(character) ? 'Key' : /\d/.test(character) ? 'Digit' : ''
  // Shift changes letters only: "shift+a" gives "A", but "shift+7" stays "7".
  const key = family && modifiers & SHIFT ? capital : character
  // Shift alone still types. With any other bit the key is a shortcut: for "cmd+a", 4 & ~8 is 4,
  // so there is no text.
  const text = modifiers & ~SHIFT ? undefined : key
  // Only letters and digits have their character's code as key code: that of "." is the Delete key's.
  return family
    ? { key, text, code: family + capital, keyCode: capital.charCodeAt(0) }
    : { key, text, code: '', keyCode: 0 }
}
