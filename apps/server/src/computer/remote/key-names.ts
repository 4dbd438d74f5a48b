/**
 * Models also name keys as browsers do ("Enter", "ArrowDown") or as they are printed ("Ctrl+W"). xdotool doesn't know the
 * first, and presses Shift for the capital of the second: that would close a window in place of a tab.
 */
const NAMES = 'Return Escape Tab BackSpace Delete Insert Home End Page_Up Page_Down Up Down Left Right space'
const BY_PLAIN_NAME = new Map([
  ['enter', 'Return'],
  ['esc', 'Escape'],
  ['del', 'Delete'],
  ['-', 'minus'],
  ...NAMES.split(' ').map((name): [string, string] => [plain(name), name]),
])

/** A key, or several joined by "+", as xdotool names them. Unknown ones stay as they are. */
export function keyNames(given: string): string {
  const keys = given.split('+').map((key) => BY_PLAIN_NAME.get(plain(key)) ?? key.replace(/^f(?=\d+$)/, 'F'))
  return keys.map((key) => (keys.length > 1 && key.length === 1 ? key.toLowerCase() : key)).join('+')
}

function plain(name: string): string {
  return name.toLowerCase().replace(/^arrow|_/g, '')
}
