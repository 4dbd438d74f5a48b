/*
 * Each test writes through a real log file in a temporary folder and reads the result back from
 * the disk.
 */
import { readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { rememberSecret } from '@assistant/server/core/log/index'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../server/test/config.ts'
import { createShellLog, stackOf } from './log.ts'

test('keeps one older file, and no secret in either', () => {
  // A line takes more than 30 bytes, its timestamp alone 24, so each later write first moves the
  // file aside. The third write moves the second line over the first, which is gone then.
  const { path, log } = createShellLog(join(temporaryFolder(), 'logs', 'desktop.log'), { maxBytes: 30 })
  rememberSecret('a-key-that-the-shell-log-knows')
  log('the first line')
  log('refused a-key-that-the-shell-log-knows')
  log('the third line')

  expect(readFileSync(`${path}.1`, 'utf8')).toMatch(/^\d{4}-\S+Z refused \[redacted\]\n$/)
  expect(readFileSync(path, 'utf8')).toMatch(/^\S+ the third line\n$/)
  expect(statSync(path).mode & 0o777).toBe(0o600)
})

test('a stack says where in the program it was, and not whose computer this is', () => {
  const { path, log } = createShellLog(join(temporaryFolder(), 'desktop.log'))
  log(stackOf(new Error('lost')))
  expect(readFileSync(path, 'utf8')).toMatch(/ Error: lost\n +at (?:\S+ \()?apps\/desktop\/src\/log\.test\.ts/)
})

test("a line that can't be written doesn't fail its caller", () => {
  using complaints = vi.spyOn(console, 'error')
  // A plain file lies where the log's folder has to be, so making the folder raises, and the line
  // ends as one complaint on the console.
  const inTheWay = join(temporaryFolder(), 'logs')
  writeFileSync(inTheWay, '')
  createShellLog(join(inTheWay, 'desktop.log')).log('lost')
  expect(complaints).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/^desktop.log 写不进去:/))
})
