/** The real programs that tests run against, where the machine has them. */
import { existsSync } from 'node:fs'
import { delimiter, join, relative } from 'node:path'
import { expect } from 'vitest'

export function findProgram(name: string): string | undefined {
  const candidates = (process.env.PATH ?? '').split(delimiter).map((folder) => join(folder, name))
  return candidates.find((path) => existsSync(path))
}

/**
 * For `test.skipIf(lacks('zsh'))`: says aloud what is missing. With `TEST_PROGRAMS=required`, as in CI, which installs
 * them all, a missing program fails the test file instead.
 */
export function lacks(...programs: string[]): boolean {
  const missing = programs.filter((name) => !findProgram(name)).join(', ')
  if (!missing) return false
  if (process.env.TEST_PROGRAMS === 'required') throw new Error(`Not installed: ${missing}`)
  process.stderr.write(`Skipping tests of ${relative('.', expect.getState().testPath ?? '')} for want of ${missing}\n`)
  return true
}
