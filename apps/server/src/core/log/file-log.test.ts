import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/config.ts'
import { FileLog, scrubLogDirectory } from './file-log.ts'
import { rememberSecret } from './redact.ts'

const contents = (folder: string) =>
  Object.fromEntries(readdirSync(folder).map((name) => [name, readFileSync(join(folder, name), 'utf8')]))

test('rotates by bytes, counting what an earlier start wrote, and drops the oldest file', () => {
  const folder = temporaryFolder()
  // A line has 12 bytes in 10 characters.
  for (const n of '一二三四') new FileLog(folder, 22, 2).write({ n })

  expect(contents(folder)).toEqual({
    'server.log': '{"n":"四"}\n',
    'server.log.1': '{"n":"三"}\n',
    'server.log.2': '{"n":"二"}\n',
  })
  expect(statSync(join(folder, 'server.log')).mode & 0o777).toBe(0o600)
})

test('goes on after somebody deleted a full file', () => {
  const folder = temporaryFolder()
  const file = new FileLog(folder, 5)
  file.write({ n: 1 })
  rmSync(file.path)
  file.write({ n: 2 })
  expect(contents(folder)).toEqual({ 'server.log': '{"n":2}\n' })
})

test('scrubbing finds secrets in every log file, also behind JSON escapes, and leaves JSON that parses', () => {
  const folder = temporaryFolder()
  const password = 'zq"scrub\\me'
  new FileLog(folder).write({ said: `use ${password}`, bytes: 73_519_046 })
  writeFileSync(join(folder, 'desktop.log.2'), `plain ${password}\n{not json 73519046}\n`)
  writeFileSync(join(folder, 'notes.txt'), password)
  rememberSecret(password)
  rememberSecret('73519046')

  scrubLogDirectory(folder)

  expect(contents(folder)).toEqual({
    'server.log': '{"said":"use [redacted]","bytes":73519046}\n',
    'desktop.log.2': 'plain [redacted]\n{not json [redacted]}\n',
    'notes.txt': password,
  })
})
