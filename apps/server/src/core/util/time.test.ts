/*
 * Checks that a running Node follows the system to another time zone, and that a model gets stored
 * times in local time.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { lacks } from '../../../test/programs.ts'
import { withLocalTimes } from './time.ts'

test.skipIf(lacks('bwrap'))('a journey to another time zone is noticed', () => {
  const etc = mkdtempSync(join(tmpdir(), 'etc-'))
  onTestFinished(() => rmSync(etc, { recursive: true }))
  // One process has to live through both zones, since a fresh one would read the current zone
  // anyway.
  const script = `
    import { rmSync, symlinkSync } from 'node:fs'
    import { followTimeZone, localTimeZone } from '${new URL('time.ts', import.meta.url)}'
    for (const zone of ['Asia/Shanghai', 'America/New_York']) {
      rmSync('/etc/localtime', { force: true })
      symlinkSync('/usr/share/zoneinfo/' + zone, '/etc/localtime')
      followTimeZone()
      console.log(localTimeZone())
    }`
  // Mounts apply in order, so the temporary directory covers `/etc` after the root is bound, and
  // the script replaces `localtime` there instead of on the host.
  const args = ['--dev-bind', '/', '/', '--bind', etc, '/etc', process.execPath, '--input-type=module', '-e', script]
  // Only `PATH` is passed on: with `TZ` set, `followTimeZone` would do nothing.
  expect(execFileSync('bwrap', args, { env: { PATH: process.env.PATH }, encoding: 'utf8' })).toBe(
    'Asia/Shanghai\nAmerica/New_York\n',
  )
})

test('a model reads the user’s hour, and words as they were', () => {
  vi.stubEnv('TZ', 'Asia/Shanghai')
  onTestFinished(() => void vi.unstubAllEnvs())
  // 16:58 UTC plus eight hours is 00:58 the next day. `result` merely contains a time, so the
  // anchored pattern leaves it alone.
  const records = { done: [{ updatedAt: '2027-01-12T16:58:45.549Z', result: 'log of 2027-01-12T16:58:45Z' }] }
  expect(withLocalTimes(records)).toEqual({
    done: [{ updatedAt: '2027-01-13T00:58:45+08:00', result: 'log of 2027-01-12T16:58:45Z' }],
  })
})
