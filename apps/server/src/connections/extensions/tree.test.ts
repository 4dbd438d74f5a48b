/*
 * Runs both copiers of `tree.ts` against a folder that is exchanged for a link meanwhile, once as
 * the source and once as the target. A single run could miss the moment, so each test makes 300
 * attempts and judges them together.
 */
import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openReal } from '#core/util/real-file.ts'
import { exchangedFolder } from '../../../test/exchanged-folder.ts'
import { copyTree, copyWithoutLinks } from './tree.ts'

test('from a folder that keeps changing into a link, nothing comes that it leads to', async () => {
  const { at, during } = exchangedFolder()
  const copied = new Set<string>()
  for (let attempt = 0; attempt < 300; attempt++) {
    const copy = at(`copy${attempt}`)
    // A copy that fails is a fair outcome here; only what has arrived counts.
    await during(() => copyTree(at('open'), copy, () => true, openReal).catch(() => {}))
    // Links are copied as links, and judged later.
    const isFolder = lstatSync(copy, { throwIfNoEntry: false })?.isDirectory()
    if (isFolder && existsSync(join(copy, 'key'))) copied.add(readFileSync(join(copy, 'key'), 'utf8'))
  }
  // An empty set would fail too, so at least one attempt must have copied the real folder.
  expect(copied).toEqual(new Set(['open']))
})

test('into a folder that keeps changing into a link, nothing is written where it leads', async () => {
  const { at, during } = exchangedFolder()
  mkdirSync(at('skill'))
  writeFileSync(at('skill/a'), 'a')
  for (let attempt = 0; attempt < 300; attempt++) {
    await during(() => copyWithoutLinks(at('skill'), at('open', `copy${attempt}`)).catch(() => {}))
  }
  const hidden = readdirSync(at('hidden'), { recursive: true, encoding: 'utf8' }).map((name) => at('hidden', name))
  // Linux makes the file before it can tell where.
  const written = hidden.filter((path) => path.endsWith('/a')).map((path) => readFileSync(path, 'utf8'))
  // Empty files may be left behind in `hidden`, but no content.
  expect(written.join('')).toBe('')
})
