import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { configureLogs } from '#core/log/index.ts'
import { temporaryFolder } from './config.ts'

/** Sends the running test's log into a temporary folder, and keeps it off the console. */
export function captureLog() {
  const folder = temporaryFolder()
  configureLogs(folder)
  const printed = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => printed.mockRestore())

  /** Without what may come from an earlier file of this process, whose work goes on waiting for its model. */
  function lines(): Record<string, unknown>[] {
    const text = readFileSync(join(folder, 'server.log'), { encoding: 'utf8', flag: 'a+' })
    const all: Record<string, unknown>[] = text.split('\n').flatMap((line) => (line ? [JSON.parse(line)] : []))
    return all.filter(({ message }) => message !== 'model will be asked again')
  }

  return { folder, printed, lines }
}
