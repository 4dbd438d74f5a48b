/** An agent can see the screen, and the program through which it does goes away when the agent is done. */
import { execFile } from 'node:child_process'
import { join, sep } from 'node:path'
import { promisify } from 'node:util'
import { isBrowserTool, isScreenTool } from '@assistant/server/computer/desktop/tool-host'
import { readComputerPermissions } from '../permissions/permissions.ts'
import { poll } from './page.ts'
import type { SelfTest } from './self-test.ts'

/**
 * Takes a screenshot as an agent and follows the helper processes behind it through the system's
 * process table. The order matters: the process ids are noted while the session is open, then
 * `finish` is called and the same ids must disappear. A second screenshot shows that a new session
 * can start afterwards, and the permissions are read at both ends.
 */
const AGENT = 'd6-smoke'
const RUN = 'd6-smoke:smoke'
const SCREENSHOT = 'computer_screenshot'

export async function checkComputerUse({ framework, launch, backend, check }: SelfTest): Promise<void> {
  const { desktop } = await backend

  function checkGranted(name: string) {
    const granted = readComputerPermissions(framework.systemPreferences)
    check(name, granted.accessibility && granted.screenRecording, granted)
  }

  async function checkScreenshot(name: string) {
    const { content, isError } = await desktop.call(AGENT, SCREENSHOT, {}, RUN)
    const texts = content.flatMap((part) => (part.type === 'text' ? part.text : []))
    const ok = !isError && content.some(({ type }) => type === 'image')
    check(name, ok, ok ? '' : texts.join(' ').slice(0, 500))
  }

  checkGranted('cu: native permissions granted before starting a session')
  const tools = (await desktop.list(AGENT)).map(({ name }) => name)
  // `every` also holds for an empty list, but `includes` already demands the screenshot tool.
  const offered = tools.includes(SCREENSHOT) && tools.every((name) => isScreenTool(name) || isBrowserTool(name))
  check('cu: desktop.list offers the screenshot and desktop/browser tools', offered, tools.join())
  await checkScreenshot('cu: computer_screenshot returns an image')

  // The closing separator keeps a sibling folder such as `runtime-old` from matching.
  const runtimeFolder = join(launch.productHostRoot, 'runtime') + sep
  // Only processes below this one count, so those of another running copy are left out.
  const bridges = descendants(await processTable(), process.pid)
    .filter(({ command }) => command.startsWith(runtimeFolder))
    .map(({ pid }) => pid)
  check('cu: bridge process is running after call', bridges.length > 0, bridges)

  await desktop.finish(AGENT, 'complete')
  // Looks for the ids in the whole table. A process whose parent has gone is given another parent,
  // so a search among the descendants could miss it.
  const left = await poll(
    async () => (await processTable()).filter(({ pid }) => bridges.includes(pid)),
    (running) => running.length === 0,
  )
  // With no ids noted, none could be left either, so the first half keeps the check from passing
  // on nothing.
  check('cu: finish stops the bridge process', bridges.length > 0 && left.length === 0, left)

  await checkScreenshot('cu: computer_screenshot succeeds after finish')
  await desktop.finish(AGENT, 'complete')
  checkGranted('cu: permissions stay granted after capture and a new session')
}

interface Process {
  pid: number
  parent: number
  command: string
}

async function processTable(): Promise<Process[]> {
  // Only on macOS is `comm` the program's whole path.
  const columns = `pid=,ppid=,${process.platform === 'darwin' ? 'comm' : 'args'}=`
  // Full command lines can add up to more than the 1 MiB Node allows by default, and the call
  // would then fail.
  const { stdout } = await promisify(execFile)('ps', ['-axo', columns], { maxBuffer: 64 * 1024 * 1024 })
  // Only the first two columns are split off, so a command keeps its spaces: ` 412 1 /opt/My
  // App/x` gives 412, 1 and `/opt/My App/x`.
  const rows = [...stdout.matchAll(/^ *(\d+) +(\d+) +(.*)$/gm)]
  return rows.map(([, pid, parent, command = '']) => ({ pid: Number(pid), parent: Number(parent), command }))
}

/**
 * Goes down level by level through the parent ids. The ancestor itself is not in the result.
 */
function descendants(table: Process[], ancestor: number): Process[] {
  const children = table.filter(({ parent }) => parent === ancestor)
  return children.flatMap((child) => [child, ...descendants(table, child.pid)])
}
