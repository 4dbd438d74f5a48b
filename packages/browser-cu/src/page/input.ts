/** What a model writes as an address or a key, as the browser needs it. */

export function isWebAddress(url: string): boolean {
  return url === 'about:blank' || /^https?:$/.test(URL.parse(url)?.protocol ?? '')
}

/** A bare domain gets "https://". Any other scheme is refused: it could run script or read the user's files. */
export function webAddress(given: string): string {
  const text = given.trim()
  const hasScheme = /^[a-z][a-z\d+.-]*:(?!\d+([/?#]|$))/i.test(text)
  const address = hasScheme ? text : `https://${text}`
  if (!isWebAddress(address)) throw new Error('只能打开 http 或 https 网址。')
  return address
}

/** Chrome takes a line break that is put into a field by itself for Enter, and sends the form. */
export function fieldText(given: string): string {
  if (/^[\r\n]+$/.test(given)) throw new Error('不能只输入换行。要按回车请用 browser_key。')
  return given
}

const NAMED_KEYS = 'Enter Escape Tab Backspace Delete Insert Space Home End PageUp PageDown'
const KEYS = new Map<string, string>([
  ...NAMED_KEYS.split(' ').map((name) => [name.toLowerCase(), name] as const),
  ...['Up', 'Down', 'Left', 'Right'].flatMap((way) =>
    [way, `Arrow${way}`].map((name) => [name.toLowerCase(), `Arrow${way}`] as const),
  ),
  ...Object.entries({ return: 'Enter', esc: 'Escape', del: 'Delete' }),
])
const MODIFIERS = new Map([
  ...Object.entries({ shift: 'Shift', alt: 'Alt', option: 'Alt', ctrl: 'Control', control: 'Control', meta: 'Meta' }),
  ...Object.entries({ cmd: 'ControlOrMeta', command: 'ControlOrMeta' }),
])

/**
 * "cmd+a" as "ControlOrMeta+a". The safety policy knows Enter and Space by the names "enter", "return" and "space",
 * so they are taken under no other: not as a blank, a line break or "NumpadEnter".
 */
export function keyCombination(given: string): string {
  const names = given.split(/\+(?=.)/)
  const key = names.pop() ?? ''
  const modifiers = names.map((name) => known(MODIFIERS, name))
  const isCharacter = /^[!-~]$/.test(key)
  const capital = isCharacter ? modifiers.includes('Shift') : /^f([1-9]|1[0-2])$/i.test(key)
  return [...modifiers, capital ? key.toUpperCase() : isCharacter ? key : known(KEYS, key)].join('+')
}

function known(keys: Map<string, string>, name: string): string {
  const key = keys.get(name.toLowerCase())
  if (!key) throw new Error(`不认识这个按键：${JSON.stringify(name)}。输入文字请用 browser_type。`)
  return key
}
