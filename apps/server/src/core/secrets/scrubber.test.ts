/*
 * Follows a CredentialScrubber over several starts of the server and counts how often it does its
 * work. finishInterrupted has to catch up on what an earlier start left undone, and then leave
 * later starts idle. The tables are scrubbed for real, while mocks take the place of the other
 * scrubs and of the store's shred, so that failures can be staged and calls counted.
 */
import { expect, test, vi } from 'vitest'
import { captureLog } from '../../../test/log.ts'
import { emptySecrets } from '../../../test/secrets.ts'
import { labelledReferenceTo } from './notation.ts'
import { scrubRecordsAndSettings } from './scrub.ts'
import { CredentialScrubber } from './scrubber.ts'

const VALUE = 'typed-before-it-was-saved'

test.each(['never began', 'failed in one place'])('a scrub that %s is done at the next start, once', async (fate) => {
  const { store, secrets, restarted } = await emptySecrets()
  const shred = vi.spyOn(store, 'shred').mockResolvedValue()
  const [first, second] = [vi.fn(async () => {}), vi.fn(async () => {})]
  // Each start builds new secrets, references and scrubber, so what is left to do can't be
  // remembered in their fields.
  const started = async () => {
    const { secrets, references: credentials } = restarted()
    const tables = [scrubRecordsAndSettings]
    const scrubber = new CredentialScrubber({ store, secrets, credentials, tables, others: [first, second] })
    await scrubber.finishInterrupted('ann')
    return scrubber
  }
  await store.put('ann', 'tasks', { id: 't', title: VALUE })
  const scrubber = await started()
  await secrets.set('ann', 'MCP_A', VALUE)
  if (fate !== 'never began') {
    first.mockRejectedValueOnce(new Error('locked'))
    await expect(scrubber.scrub('ann')).rejects.toThrow('locked')
    // The failure of the first doesn't keep the second from running, though the scrub as a whole
    // rejects.
    expect(second).toHaveBeenCalledOnce()
    // Forgets the calls of the failed attempt, so the counts at the end cover only the starts that
    // follow. In the other case they run from the beginning, so the start before the save must
    // have made none.
    second.mockClear()
    shred.mockClear()
  }

  await started()
  await started()
  expect(await store.get('ann', 'tasks', 't')).toMatchObject({ title: labelledReferenceTo('MCP_A') })
  // Two starts, but one call of each: the first finishes the work, and the second finds none.
  expect([second.mock.calls.length, shred.mock.calls.length]).toEqual([1, 1])
})

test('what was said while a credential could not be read is cleaned once it can', async () => {
  captureLog()
  const { store, secrets, restarted } = await emptySecrets()
  const scrubs = vi.fn(async () => {})
  const started = async () => {
    const { secrets, references: credentials } = restarted()
    const tables = [scrubRecordsAndSettings]
    const scrubber = new CredentialScrubber({ store, secrets, credentials, tables, others: [scrubs] })
    await scrubber.finishInterrupted('ann')
  }
  await secrets.set('ann', 'MCP_A', VALUE)
  await started()
  const { rows } = await store.query<{ ciphertext: string }>('select ciphertext from secrets')

  // The row stays in the list of names, but its value can't be read. What is stored next therefore
  // holds a text that no scrub can recognize yet.
  await store.query(`update secrets set ciphertext = 'damaged'`)
  await started()
  await store.put('ann', 'tasks', { id: 't', title: VALUE })
  await store.query('update secrets set ciphertext = $1', [rows[0]?.ciphertext ?? ''])
  await started()
  await started()
  expect(await store.get('ann', 'tasks', 't')).toMatchObject({ title: labelledReferenceTo('MCP_A') })
  // One for the newly saved credential, and one after it became readable again. The starts in
  // between and at the end add none.
  expect(scrubs).toHaveBeenCalledTimes(2)
})

test('a lost credential keeps no other from being looked for, and no start busy', async () => {
  captureLog()
  const { store, secrets, references: credentials } = await emptySecrets()
  // Written past Secrets, so this name is listed but its value can never be learned.
  await store.query(`insert into secrets (owner, name, ciphertext) values ('ann', 'MCP_LOST', 'damaged')`)
  await store.put('ann', 'tasks', { id: 't', title: VALUE })
  await secrets.set('ann', 'MCP_A', VALUE)
  const scrubs = vi.fn(async () => {})
  const scrubber = new CredentialScrubber({
    ...{ store, secrets, credentials, tables: [scrubRecordsAndSettings] },
    others: [scrubs],
  })
  for (let start = 0; start < 2; start++) await scrubber.finishInterrupted('ann')
  expect(await store.get('ann', 'tasks', 't')).toMatchObject({ title: labelledReferenceTo('MCP_A') })
  // Having one credential that stays unreadable is no reason to repeat the scrub at the second
  // start.
  expect(scrubs).toHaveBeenCalledOnce()
})

test('a database that can’t be written anew fails no save, and is tried until it has been', async () => {
  const log = captureLog()
  const { store, secrets, references: credentials } = await emptySecrets()
  const shred = vi.spyOn(store, 'shred').mockRejectedValue(new Error('no room'))
  const started = () =>
    new CredentialScrubber({ store, secrets, credentials, tables: [scrubRecordsAndSettings], others: [] })
  await store.put('ann', 'tasks', { id: 't', title: VALUE })
  await secrets.set('ann', 'MCP_A', VALUE)

  const scrubber = started()
  // Resolves although shred rejects: the rows are already rewritten, and the failure only goes to
  // the log.
  await scrubber.scrub('ann')
  expect(log.lines()).toMatchObject([{ message: 'no room' }])
  // This one finds the rows clean.
  await scrubber.scrub('ann')
  shred.mockClear().mockResolvedValue()
  await started().finishInterrupted('ann')
  await started().finishInterrupted('ann')
  // The first start tries again, even though the last scrub had nothing to replace. Once it
  // succeeds, the second start leaves the database alone.
  expect(shred).toHaveBeenCalledOnce()
})
