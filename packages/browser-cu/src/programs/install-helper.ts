/**
 * Tells the app about Chrome, and brings it forward. It never clicks in Chrome: it reports that it may not, and the
 * user loads the extension by hand. Prints one JSON object; after a failure `{message}`, with exit code 1.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readlinkSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { DEFAULT_CHROME_ROOT } from '../places.ts'

const TIME_LIMIT_MS = 30_000
const APPLICATIONS = ['/Applications', join(homedir(), 'Applications')]

function run([command, ...args]: string[]): object {
  switch (command) {
    case 'probe':
      return probe(args[0] ?? '', args[1] ?? DEFAULT_CHROME_ROOT)
    case 'show':
      return show(args[0] ?? '')
    case 'pending':
      return { pending: false }
    case 'install':
    case 'prepare':
      throw new Error('请在 Chrome 扩展页开启“开发者模式”，点“加载未打包的扩展程序”。')
    default:
      throw new Error(`安装助手不认识这个命令：${command}`)
  }
}

function probe(bundleId: string, chromeRoot: string) {
  const pid = runningOn(chromeRoot)
  const running = pid !== undefined
  return { installed: running || isInstalled(bundleId), running, pid, accessibility: false }
}

/** Chrome links "<host name>-<process id>" into its user-data folder, and leaves the link behind when it crashes. */
function runningOn(chromeRoot: string): number | undefined {
  try {
    const pid = Number(/-([1-9]\d*)$/.exec(readlinkSync(join(chromeRoot, 'SingletonLock')))?.[1])
    process.kill(pid, 0)
    return pid
  } catch {
    return undefined
  }
}

function isInstalled(bundleId: string): boolean {
  if (APPLICATIONS.some((folder) => existsSync(join(folder, 'Google Chrome.app')))) return true
  try {
    return output('/usr/bin/mdfind', `kMDItemCFBundleIdentifier == ${JSON.stringify(bundleId)}`) !== ''
  } catch {
    return false
  }
}

function show(pid: string) {
  if (!/^\d+$/.test(pid)) throw new Error('缺少 Chrome 的进程号。')
  const script = `tell application "System Events" to set frontmost of (first process whose unix id is ${pid}) to true`
  output('/usr/bin/osascript', '-e', script)
  return { shown: true }
}

function output(program: string, ...args: string[]): string {
  return execFileSync(program, args, { encoding: 'utf8', stdio: 'pipe', timeout: TIME_LIMIT_MS }).trim()
}

try {
  console.log(JSON.stringify(run(process.argv.slice(2))))
} catch (error) {
  console.log(JSON.stringify({ message: error instanceof Error ? error.message : error }))
  process.exitCode = 1
}
