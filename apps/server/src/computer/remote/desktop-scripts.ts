/**
 * What is run in the remote desktop, as bash. The library's own helpers won't do: they skip a move to x or y 0,
 * can't scroll sideways, and don't bring the screen back after a pause.
 */
import { readFileSync } from 'node:fs'
import { posix } from 'node:path'
import { quoted } from '#core/util/shell.ts'
import { WORKSPACE } from '../service/remote.ts'
import { DEFAULT_SCROLL_AMOUNT, type DesktopAction, SCREEN_SIZE } from './desktop-action.ts'
import { keyNames } from './key-names.ts'
import { DISPLAY } from './sandboxes.ts'

const detached = (program: string) => `setsid ${program} </dev/null >/dev/null 2>&1 &`
const until = (check: string) => `for _ in {1..150}; do ${check} && break; sleep 0.2; done; ${check} || exit`

export const PREPARE_WORKSPACE = `[ -w ${WORKSPACE} ] || sudo -n install -d -o "$(id -u)" -g "$(id -g)" ${WORKSPACE}`

/**
 * LibreOffice takes a tab or line break for a yes to its guess at the word: 张三 becomes the 张三丰 of another row. Its tip
 * of the day comes up in the middle of typing. Settings that are there before its first start are kept only if they say
 * that it is set up.
 */
const OFFICE_SETTINGS = `<oor:items xmlns:oor="http://openoffice.org/2001/registry">
${officeSetting('Office.Calc/Input', 'AutoInput', false)}
${officeSetting('Office.Writer/AutoFunction/Completion', 'Enable', false)}
${officeSetting('Office.Common/Misc', 'ShowTipOfTheDay', false)}
${officeSetting('Setup/Office', 'ooSetupInstallCompleted', true)}
</oor:items>`
const OFFICE_FOLDER = '~/.config/libreoffice/4/user'
export const PREPARE_OFFICE = `[ -e ${OFFICE_FOLDER} ] ||
  { mkdir -p ${OFFICE_FOLDER} && printf %s ${quoted(OFFICE_SETTINGS)} > ${OFFICE_FOLDER}/registrymodifications.xcu; }`

function officeSetting(path: string, name: string, value: boolean): string {
  return `<item oor:path="/org.openoffice.${path}"><prop oor:name="${name}" oor:op="fuse"><value>${value}</value></prop></item>`
}

export const HAS_SCREEN = 'xdotool getdisplaygeometry >/dev/null 2>&1'
/** After a log-out there are none, and the screen is black. */
export const HAS_WINDOWS = 'pgrep -x xfwm4 >/dev/null'

/**
 * GTK's own size is taller than this screen: the buttons to open and save would lie below its edge. It heeds a size only
 * beside a position.
 */
const FIT_FILE_DIALOGS = `dbus-run-session bash -c '
  for setting in "window-position (190, 100)" "window-size (900, 600)"; do
    gsettings set org.gtk.Settings.FileChooser \${setting%% *} "\${setting#* }"
  done' >/dev/null 2>&1`

/** Starts only what is missing. A pause leaves the lock of the last X server on the disk. */
export const START_SESSION = `
if ! ${HAS_SCREEN}; then
  rm -f /tmp/.X${DISPLAY.slice(1)}-lock
  ${detached(`Xvfb ${DISPLAY} -ac -screen 0 ${SCREEN_SIZE}x24 -dpi 96 -noreset -nolisten tcp -nolisten unix`)}
  ${until(HAS_SCREEN)}
fi
if ! ${HAS_WINDOWS}; then
  ${FIT_FILE_DIALOGS}
  ${detached('startxfce4')}
  ${until(HAS_WINDOWS)}
fi`

export const HAS_VIEW = 'pgrep -x x11vnc >/dev/null'
export const CLOSE_VIEW = `pkill -x x11vnc; ${until(`! ${HAS_VIEW}`)}`

const WHEEL_BUTTONS = { up: 4, down: 5, left: 6, right: 7 }

const TYPE_TEXT = readFileSync(new URL('type-text.sh', import.meta.url), 'utf8')
/** Names a script, so that `stopScript` ends this one and no later one. */
export const named = (name: string, script: string) => `: script ${name}\n${script}`
/**
 * The named script may not have begun yet. The brackets keep this one from finding itself. "timeout", which holds the
 * script too, is left alone: it would pass the signal on, and a second one cuts the script's cleaning up short.
 */
export const stopScript = (name: string) =>
  `for _ in {1..50}; do pkill -f '^bash -c : [s]cript ${name}' && break; sleep 0.2; done`

/** With this code the typing of a text ends before its end. Printed is what has been typed. */
export const LEFT_WINDOW = 9

/**
 * A user who closes the live view by Ctrl+W leaves Ctrl held down there, and all that is typed would be shortcuts. Caps
 * Lock, by which many switch to Chinese, stays on.
 */
const CLEAR_KEYBOARD = `
xdotool keyup --delay 0 Control_L Control_R Shift_L Shift_R Alt_L Alt_R Super_L Super_R Caps_Lock
if xset q | grep -q 'Caps Lock: *on'; then xdotool key Caps_Lock; fi`

/** Empty for an action that sends no input. */
export function inputScript(action: DesktopAction): string {
  // Without a UTF-8 locale xdotool types nothing but ASCII.
  const begin = `export LC_ALL=C.UTF-8; set -e${CLEAR_KEYBOARD}`
  if (action.action === 'type') {
    return [begin, `text=${quoted(action.text ?? '')}`, `left_window=${LEFT_WINDOW}`, TYPE_TEXT].join('\n')
  }
  const calls = xdotoolCalls(action).map((call) => `xdotool ${call}`)
  return calls.length > 0 ? [begin, ...calls].join('\n') : ''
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
      return Array.from(text.matchAll(/\S+/g), ([keys]) => `key -- ${quoted(keyNames(keys))}`)
  }
}

/** The code of a screenshot that there is no room for. */
export const DISK_FULL = 28
const hasRoom = (kilobytes: number) => `[ "$(df --output=avail ${WORKSPACE} | tail -1)" -gt ${kilobytes} ]`

/** Saves the screen as a JPEG, and prints it in base64. */
export function screenshotScript(path: string, afterSeconds: number): string {
  const folder = quoted(posix.dirname(path))
  // Only ours: agents put files of their own there. On a full disk scrot would try until its time is up.
  const earlier = `find ${folder} -regextype posix-extended -regex '.*/[0-9a-f-]{36,}\\.jpg'`
  const makeRoom = `{ ${hasRoom(102_400)} || ${earlier} -delete; ${hasRoom(1024)} || exit ${DISK_FULL}; }`
  const take = `scrot --pointer --overwrite --quality 80 ${quoted(path)}`
  return `sleep ${afterSeconds} && ${makeRoom} && mkdir -p ${folder} && ${take} && base64 -w0 ${quoted(path)}`
}
