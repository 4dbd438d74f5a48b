/**
 * What is run in the remote desktop, as bash. The library's own helpers won't do: they skip a move to x or y 0,
 * can't scroll sideways, and don't bring the screen back after a pause.
 */
import { readFileSync } from 'node:fs'
import { posix } from 'node:path'
import { quoted } from '#core/util/shell.ts'
import { WORKSPACE } from '../service/remote.ts'
import { DEFAULT_SCROLL_AMOUNT, type DesktopAction, SCREEN_SIZE } from './desktop-action.ts'
import { DISPLAY } from './sandboxes.ts'

const detached = (program: string) => `setsid ${program} </dev/null >/dev/null 2>&1 &`
const until = (check: string) => `for _ in {1..150}; do ${check} && break; sleep 0.2; done; ${check} || exit`

export const PREPARE_WORKSPACE = `[ -w ${WORKSPACE} ] || sudo -n install -d -o "$(id -u)" -g "$(id -g)" ${WORKSPACE}`

export const HAS_SCREEN = 'xdotool getdisplaygeometry >/dev/null 2>&1'
/** Prints the id of the window that gets the keys, or an empty line. A menu leaves it in front. */
export const FRONT_WINDOW = '(xdotool getactivewindow 2>/dev/null || echo)'
const HAS_WINDOWS = 'pgrep -x xfwm4 >/dev/null'

/** Starts only what is missing. A pause leaves the lock of the last X server on the disk. */
export const START_SESSION = `
if ! ${HAS_SCREEN}; then
  rm -f /tmp/.X${DISPLAY.slice(1)}-lock
  ${detached(`Xvfb ${DISPLAY} -ac -screen 0 ${SCREEN_SIZE}x24 -dpi 96 -noreset -nolisten tcp -nolisten unix`)}
  ${until(HAS_SCREEN)}
fi
if ! ${HAS_WINDOWS}; then
  ${detached('startxfce4')}
  ${until(HAS_WINDOWS)}
fi`

export const HAS_VIEW = 'pgrep -x x11vnc >/dev/null'
export const CLOSE_VIEW = `pkill -x x11vnc; ${until(`! ${HAS_VIEW}`)}`

const WHEEL_BUTTONS = { up: 4, down: 5, left: 6, right: 7 }

/** Whether more than ASCII can be typed. */
export const TYPES_ANY_TEXT = 'command -v xmodmap || command -v xclip'
const TYPE_TEXT = readFileSync(new URL('type-text.sh', import.meta.url), 'utf8')
/** Names a script, so that `stopScript` ends this one and no later one. */
export const named = (name: string, script: string) => `: script ${name}\n${script}`
/**
 * It may not have begun yet. The brackets keep this script from finding itself. "timeout", which holds the script too, is
 * left alone: it would pass the signal on, and a second one cuts the script's cleaning up short.
 */
export const stopScript = (name: string) =>
  `for _ in {1..50}; do pkill -f '^bash -c : [s]cript ${name}' && break; sleep 0.2; done`

/** Empty for an action that sends no input. */
export function inputScript(action: DesktopAction): string {
  // Without a UTF-8 locale xdotool types nothing but ASCII.
  const locale = 'export LC_ALL=C.UTF-8; set -e'
  if (action.action === 'type') return [locale, `text=${quoted(action.text ?? '')}`, TYPE_TEXT].join('\n')
  const calls = xdotoolCalls(action).map((call) => `xdotool ${call}`)
  return calls.length > 0 ? [locale, ...calls].join('\n') : ''
}

function xdotoolCalls({ action, coordinate, text = '', scroll_direction = 'down', scroll_amount }: DesktopAction) {
  const move = coordinate ? [`mousemove ${coordinate.join(' ')}`] : []
  switch (action) {
    case 'screenshot':
    case 'wait':
    case 'type':
      return []
    case 'mouse_move':
      return move
    case 'left_click':
      return [...move, 'click 1']
    case 'double_click':
      return [...move, 'click --repeat 2 1']
    case 'right_click':
      return [...move, 'click 3']
    case 'scroll':
      return [...move, `click --repeat ${scroll_amount ?? DEFAULT_SCROLL_AMOUNT} ${WHEEL_BUTTONS[scroll_direction]}`]
    case 'key':
      // One call for each: xdotool takes a further word for a further command, and "exec" is one.
      return Array.from(text.matchAll(/\S+/g), ([key]) => `key -- ${quoted(key)}`)
  }
}

/** Saves the screen as a JPEG. Prints which window was in front, and then the picture in base64. */
export function screenshotScript(path: string, afterSeconds: number): string {
  const take = `scrot --pointer --overwrite --quality 80 ${quoted(path)}`
  const makeFolder = `mkdir -p ${quoted(posix.dirname(path))}`
  return `sleep ${afterSeconds} && ${makeFolder} && ${FRONT_WINDOW} && ${take} && base64 -w0 ${quoted(path)}`
}
