/*
 * Checks which command line `NpxPackages` builds for an npx entry, and when it starts nothing,
 * with a shell script in the place of npx. The script writes its arguments to a file, which the
 * tests read back; no file means that nothing was started.
 */
import { chmodSync, existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { folderWith } from '../../../../test/extensions.ts'
import { readMcpEntry } from '../config/entries.ts'
import { NpxPackages } from './npx.ts'

/** `fetched` answers what a stand-in for npx was called with. It fails when a package is called "gone". */
function setUp() {
  const cwd = folderWith({ 'node_modules/.bin/here': '' })
  const call = join(cwd, 'call')
  const command = join(
    folderWith({ npx: `#!/bin/sh\necho "$@" > "${call}"\ncase "$*" in *gone*) exit 1; esac` }),
    'npx',
  )
  chmodSync(command, 0o700)
  const packages = new NpxPackages()
  const fetch = (...args: string[]) =>
    packages.fetch(readMcpEntry('s', { command, args, cwd }), new AbortController().signal)
  async function fetched(...args: string[]) {
    // A file left by an earlier call would pass for one of this call, and hide that a repeated
    // fetch started nothing.
    rmSync(call, { force: true })
    // The script records its arguments before it exits with 1, so a failed fetch still counts as a
    // call.
    await fetch(...args).catch(() => {})
    return existsSync(call) ? readFileSync(call, 'utf8').trim() : undefined
  }
  return { fetch, fetched }
}

test.each([
  ['-y notes-mcp@1 --root /tmp', '--yes --package=notes-mcp@1 -- node -e 0'],
  ['--registry=http://r -p a --package b run-a', '--yes --registry=http://r --package=a --package=b -- node -e 0'],
  // Installed already: a package of that name may be somebody else's.
  ['here', undefined],
  ['--call notes-mcp', undefined],
])('npx %s fetches with: %s', async (args, expected) => {
  expect(await setUp().fetched(...args.split(' '))).toBe(expected)
})

test('a package is fetched once, and again only after a failure', async () => {
  const { fetch, fetched } = setUp()
  // All four share one `NpxPackages`, whose map remembers the fetches: the second "notes" finds a
  // promise there, while the rejected one of "gone" has been deleted.
  const calls = [await fetched('notes'), await fetched('notes'), await fetched('gone'), await fetched('gone')]
  expect(calls.map((call) => call !== undefined)).toEqual([true, false, true, true])
  await expect(fetch('gone')).rejects.toThrow('npx 没有成功')
})
