/*
 * Has a child Node process send itself SIGUSR1 and print its debugger's address, or "closed"
 * without one.
 */
import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { nodeEnvironment } from './environment.ts'

test('nobody can open the debugger of a Node program of ours by a signal', () => {
  // Asking at once could miss a debugger that is still opening.
  const script = `process.kill(process.pid, 'SIGUSR1')
    setTimeout(() => console.log(require('node:inspector').url() ?? 'closed'), 300)`
  const printed = execFileSync(process.execPath, ['-e', script], { env: nodeEnvironment(), encoding: 'utf8' })
  expect(printed).toBe('closed\n')
})
