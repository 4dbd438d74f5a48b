import { randomBytes } from 'node:crypto'
import type { ProposalInput } from '@assistant/domain/proposals'
import { createSamplePdf, fillPdf } from '@assistant/integrations/pdf'
import PostalMime from 'postal-mime'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import type { ActionRecord } from '#chat/actions/types.ts'
import type { ServerConfig } from '#core/config.ts'
import { Files } from '#core/files/files.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { mailProposal, testActions } from '../../../test/actions.ts'
import { testConfig } from '../../../test/config.ts'
import { emptyStore } from '../../../test/database.ts'
import { GOOGLE_CLIENT, GoogleStandIn } from '../../../test/google.ts'
import { captureLog } from '../../../test/log.ts'
import { GoogleAuth } from './google-auth.ts'
import { WorkspaceService } from './service.ts'

const texts = zhCN.server
const meeting = { title: '例会', start: '2030-05-01T09:00:00Z', end: '2030-05-01T10:00:00Z', timeZone: 'UTC' }
const creation = { kind: 'calendar.create', data: meeting } satisfies ProposalInput
/**
 * The eventId "e" is the id under which the tests place an event, at Google or in the store.
 */
const change = { kind: 'calendar.update', data: { ...meeting, title: '改期', eventId: 'e' } } satisfies ProposalInput
const deletion = {
  kind: 'calendar.delete',
  data: { calendarId: 'primary', eventId: 'e', title: '垃圾日程' },
} satisfies ProposalInput

/**
 * Builds the services around one store, so that what one of them writes the others can read.
 * Nobody is signed in yet.
 */
async function setUp(mode: ServerConfig['mode']) {
  const store = await emptyStore()
  const google = GoogleStandIn.behindFetch()
  // A new key for each setup, 32 random bytes long: credentials saved in one test cannot be read
  // in another.
  const config = testConfig({ ...GOOGLE_CLIENT, mode, encryptionKey: randomBytes(32).toString('base64') })
  const files = new Files(store, config, { sign: (_owner, path) => `signed:${path}` })
  const googleAuth = new GoogleAuth(store, config)
  const workspace = new WorkspaceService({ config, store, files, googleAuth, agentConfigured: async () => true })
  const { actions, execute } = testActions(store, { workspace })
  // bind keeps the service as "this" when the action service calls the function on its own.
  execute.mockImplementation(workspace.execute.bind(workspace) as typeof execute)
  return {
    store,
    google,
    files,
    workspace,
    actions,
    signIn: async (write = true) => googleAuth.callback(...google.consent(await googleAuth.connect('ann', write))),
    // Decides on the record as it was proposed, by its id and hash.
    approve: ({ id, hash }: ActionRecord) => actions.decide('ann', id, hash, 'approve'),
  }
}

test.each(['live', 'sample'] as const)('without a %s account, lists are empty and questions fail', async (mode) => {
  const { workspace, store, actions } = await setUp(mode)
  // In sample mode the records exist before the switch goes off, so the empty lists below come
  // from the missing account and not from missing data.
  await workspace.ensureSample('ann', actions)
  await store.put('ann', 'settings', { id: 'google', enabled: false })

  const snapshot = await workspace.snapshot('ann')
  // Files do not depend on the account: the seeded form is still listed in sample mode. Live mode
  // seeds nothing.
  expect(snapshot).toMatchObject({ mail: [], events: [], files: { length: mode === 'sample' ? 1 : 0 } })
  expect(snapshot.connections.map(({ status }) => status)).toEqual(['disconnected', 'unconfigured', 'unconfigured'])
  expect([await workspace.calendars('ann'), await workspace.events('ann')]).toEqual([[], []])
  // Unlike events, which gives an empty list, eventsPage tells "no account" apart from "no
  // events".
  expect(await workspace.eventsPage('ann')).toBeUndefined()
  for (const ask of ['thread', 'searchMail', 'importAttachment'] as const) {
    await expect(workspace[ask]('ann', 'x')).rejects.toMatchObject({ status: 409, message: zhCN.google.disconnected })
  }
})

describe('the sample workspace', () => {
  test('is seeded once, also by sign-ins that race', async () => {
    const { workspace, actions, store } = await setUp('sample')
    // The marker that seed writes last cannot hold back a second run that looks for it before the
    // first is done. ensureSample itself has to keep these two from both filling the workspace.
    await Promise.all([workspace.ensureSample('ann', actions), workspace.ensureSample('ann', actions)])
    await workspace.ensureSample('ann', actions)
    const snapshot = await workspace.snapshot('ann')
    expect(snapshot).toMatchObject({ mail: { length: 4 }, events: { length: 3 }, files: [{ pageCount: 2 }] })
    expect(snapshot.actions).toMatchObject([{ status: 'awaiting_review', connectionId: 'sample-google' }])

    // The expiry moves into the past. The next snapshot shows the action as expired, though nobody
    // decided on it.
    await store.put('ann', 'actions', { id: String(snapshot.actions[0]?.id), expiresAt: '2000-01-01T00:00:00Z' })
    expect((await workspace.snapshot('ann')).actions).toMatchObject([{ status: 'expired' }])
  })

  test('the search wants words in received mail, the page a phrase in any mail', async () => {
    const { workspace, actions, google } = await setUp('sample')
    await workspace.ensureSample('ann', actions)
    // Sent as an answer in the thread of the form, with other capitals than the received subject,
    // so both the thread and the phrase search have a sent mail to find.
    const data = { ...mailProposal.data, subject: 'Permission Form', threadId: 'sample-form-thread' }
    expect(await actions.perform('ann', { kind: 'email.send', data })).toMatchObject({ status: 'succeeded' })

    // Four, not five: the mail just sent is left out of this search.
    expect(await workspace.searchMail('ann', '')).toHaveLength(4)
    expect(await workspace.searchMail('ann', ' FORM  permission ')).toMatchObject([{ id: 'sample-form' }])
    // Each word occurs, but in different mails.
    expect(await workspace.searchMail('ann', 'form coffee')).toEqual([])
    // The received form and the sent answer both hold the phrase. With the words swapped, no mail
    // does.
    expect((await workspace.snapshot('ann', 'permission form')).mail).toHaveLength(2)
    expect((await workspace.snapshot('ann', 'form permission')).mail).toEqual([])
    expect(await workspace.thread('ann', data.threadId)).toContainEqual(
      expect.objectContaining({ label: 'Sent · local' }),
    )
    // The source answers an unknown thread with an empty list; the service turns that into a 404.
    await expect(workspace.thread('ann', 'none')).rejects.toMatchObject({ status: 404 })
    expect(google.requests).toEqual([])
  })

  // In Shanghai this day runs from 2026-12-20T16:00Z to 2026-12-21T16:00Z. The end date is the
  // first day after the event.
  const day = { allDay: true, start: '2026-12-21', end: '2026-12-22', timeZone: 'Asia/Shanghai' }
  // The rows lie right at the edges: an event that starts at timeMax or ends at timeMin is out. In
  // the seventh row, 17:59 to 18:00 at +08:00 is 09:59 to 10:00 UTC, the last minute of the
  // meeting.
  test.each([
    [day, { timeMax: '2026-12-20T16:00:00Z' }, 0],
    [day, { timeMax: '2026-12-20T16:00:01Z' }, 1],
    [day, { timeMin: '2026-12-21T15:59:59Z' }, 1],
    [day, { timeMin: '2026-12-21T16:00:00Z' }, 0],
    [{}, { timeMax: meeting.start }, 0],
    [{}, { timeMin: meeting.end }, 0],
    [{}, { timeMin: '2030-05-01T17:59:00+08:00', timeMax: '2030-05-01T18:00:00+08:00' }, 1],
    [{}, { calendarId: 'work' }, 0],
  ])('an event %j in %j: %i', async (times, range, count) => {
    const { workspace, actions } = await setUp('sample')
    await actions.perform('ann', { ...creation, data: { ...meeting, ...times } })
    expect(await workspace.events('ann', range)).toHaveLength(count)
  })

  test('events are in the order of their times, however those are written', async () => {
    const { workspace, store } = await setUp('sample')
    // In UTC these are 15:00, 16:00 and 16:30. Compared as texts, the third would come first.
    const starts = ['2030-05-01T23:00:00+08:00', '2030-05-01T16:00:00.000Z', '2030-05-01T09:30:00-07:00']
    // The whole day starts at local midnight and so comes just before the event at 00:01 local
    // time. Months count from 0, so 4 is May.
    starts.push('2030-05-03', new Date(2030, 4, 3, 0, 1).toISOString())
    for (const start of starts) {
      await store.put('ann', 'events', {
        ...meeting,
        id: start,
        start,
        calendarId: 'primary',
        allDay: start.length === 10,
      })
    }
    expect((await workspace.events('ann')).map(({ start }) => start)).toEqual(starts)
  })

  test('an event is changed and deleted under its id', async () => {
    const { workspace, actions, store } = await setUp('sample')
    await store.put('ann', 'events', { ...meeting, id: 'e' })
    // The update carries its eventId, so it is written over the stored event. A list of one shows
    // that no second event came up beside it.
    await actions.perform('ann', change)
    expect(await workspace.events('ann')).toMatchObject([{ id: 'e', title: '改期' }])
    await actions.perform('ann', deletion)
    expect(await workspace.events('ann')).toEqual([])
  })
})

describe('the live workspace', () => {
  test('an attachment is imported once, and only of mail that was read over this connection', async () => {
    const { workspace, google, signIn } = await setUp('live')
    await signIn()
    google.receive('m1', await createSamplePdf())
    // Message id, part and encoded file name, divided by colons. Encoding keeps a colon in a name
    // from being taken for a divider.
    const reference = `m1:0-1:${encodeURIComponent('同意书 (1).pdf')}`
    const importIt = () => workspace.importAttachment('ann', reference)
    // The mail exists at Google, but was not read yet, so the reference is unknown.
    await expect(importIt()).rejects.toMatchObject({ status: 404 })
    expect(await workspace.searchMail('ann', '')).toMatchObject([{ attachments: [reference] }])
    // A second search does not list the attachment under the same reference, yet the first
    // reference still works for the imports below.
    expect(await workspace.searchMail('ann', '')).not.toMatchObject([{ attachments: [reference] }])
    // An empty part makes the reference malformed, hence 400. The next one is well formed but has
    // a name that the mail does not, hence 404.
    await expect(workspace.importAttachment('ann', 'm1::x.pdf')).rejects.toMatchObject({ status: 400 })
    await expect(workspace.importAttachment('ann', 'm1:0-1:x.pdf')).rejects.toMatchObject({ status: 404 })

    // Two imports at once must end in one file.
    const [file, racing] = await Promise.all([importIt(), importIt()])
    expect(file).toMatchObject({ id: racing.id, name: '同意书 (1).pdf', source: 'Gmail · 参观同意书' })
    // A reference without the part finds the same file by message and name.
    expect(await workspace.importAttachment('ann', 'm1:同意书 (1).pdf')).toMatchObject({ id: file.id })
    // Once imported, the attachment is listed by the id of the file.
    expect(await workspace.thread('ann', 'thread-m1')).toMatchObject([{ attachments: [file.id] }])
    // Empties the request log, so that the check below sees only what comes after this line:
    // importing again must not ask Google.
    google.requests.length = 0
    expect(await importIt()).toEqual(file)
    // The list of files leaves out the signed url that an import returns.
    const { url, ...unsigned } = file
    expect(await workspace.sectionSnapshot('ann', 'files')).toEqual({ files: [unsigned] })
    expect(google.requests).toEqual([])

    // A new sign-in is a new connection, so what was imported over the earlier one is no longer
    // linked to the mail. After the third sign-in no mail has been read, and the old reference is
    // refused.
    await signIn()
    expect(await workspace.searchMail('ann', '')).not.toMatchObject([{ attachments: [file.id] }])
    await signIn()
    await expect(importIt()).rejects.toMatchObject({ status: 404 })
  })

  test("of a mail that was read, no text stays in the user's records", async () => {
    const { workspace, google, store, signIn } = await setUp('live')
    await signIn()
    google.receive('m1')
    expect(await workspace.thread('ann', 'thread-m1')).toMatchObject([{ body: '请填好交回。' }])
    // The caller gets the body, but the stored record keeps only an empty one beside the subject.
    expect(await store.list('ann', 'mail')).toMatchObject([{ subject: '参观同意书', body: '' }])
  })

  test('an attachment that is too large is refused with the limit', async () => {
    const { workspace, google, signIn } = await setUp('live')
    await signIn()
    // One byte more than 10 MB.
    google.receive('m1', new Uint8Array(10 * 1024 * 1024 + 1))
    const [mail] = await workspace.searchMail('ann', '')
    const refused = { status: 413, message: 'PDF 不能超过 10 MB。' }
    await expect(workspace.importAttachment('ann', mail?.attachments[0] ?? '')).rejects.toMatchObject(refused)
  })

  test('an attachment that is no PDF is refused with another way to it', async () => {
    const { workspace, google, signIn } = await setUp('live')
    await signIn()
    // "PK" and these two bytes open a ZIP archive, the container of Word files.
    google.receive('m1', Buffer.from('PK\x03\x04 a Word file'))
    const [mail] = await workspace.searchMail('ann', '')
    const refused = { status: 415, message: zhCN.server.attachmentNotPdf }
    await expect(workspace.importAttachment('ann', mail?.attachments[0] ?? '')).rejects.toMatchObject(refused)
  })

  test('two attachments with one name are two files, however often they are imported', async () => {
    const { workspace, google, signIn } = await setUp('live')
    await signIn()
    // Both have the same name but different contents, so the name alone cannot tell them apart.
    google.receive('m1', await createSamplePdf(), await fillPdf(await createSamplePdf(), { participant_name: 'Lin' }))
    const importAll = async () => {
      const [mail] = await workspace.searchMail('ann', '')
      const files = await Promise.all(mail?.attachments.map((each) => workspace.importAttachment('ann', each)) ?? [])
      return files.map(({ id }) => id)
    }
    const ids = await importAll()
    expect(new Set(ids).size).toBe(2)
    // The second round must find the files of the first, in the same order, and make no new ones.
    expect(await importAll()).toEqual(ids)
  })

  test.each([
    [/\/messages/, { mail: [], events: [{ id: 'e' }] }],
    [/\/events/, { mail: [{ id: 'm1' }], events: [] }],
  ])('approvals are listed though Google refuses %s', async (refused, listed) => {
    captureLog()
    const { workspace, google, actions, signIn } = await setUp('live')
    await signIn()
    google.receive('m1')
    google.putEvent('e')
    await actions.propose('ann', mailProposal)
    // Only requests that match get the 403. The others return undefined here and are answered as
    // usual, so the other list still fills.
    google.beforeAnswer = (request) => (refused.test(request) ? new Response(null, { status: 403 }) : undefined)
    const snapshot = await workspace.snapshot('ann')
    expect(snapshot).toMatchObject({ ...listed, actions: [{ status: 'awaiting_review' }] })
    expect(snapshot.connections[0]).toMatchObject({ id: 'google', status: 'unavailable' })
    // Unlike snapshot, which shows what it could get, this call passes the error on.
    await expect(workspace.sectionSnapshot('ann', 'all')).rejects.toThrow('403')
  })

  test('approvals are listed though Google does not answer', async () => {
    captureLog()
    const { workspace, google, actions, signIn } = await setUp('live')
    await signIn()
    await actions.propose('ann', mailProposal)
    // A promise that never settles: only a time limit can end the wait.
    google.beforeAnswer = () => new Promise(() => {})
    const [never, atOnce] = [new AbortController().signal, AbortSignal.abort(new Error('Too late'))]
    // Limits over 10 seconds never run out, and shorter ones have run out at once. The snapshot
    // thus succeeds without real waiting, and only if it gives Google 10 seconds at most.
    const waits = vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => (ms > 10_000 ? never : atOnce))
    onTestFinished(() => waits.mockRestore())
    expect(await workspace.snapshot('ann')).toMatchObject({
      mail: [],
      events: [],
      actions: [{ status: 'awaiting_review' }],
      connections: [{ status: 'unavailable' }, {}, {}],
    })
  })

  test('of approvals from long ago, only the open ones are listed', async () => {
    const { workspace, store, actions, signIn } = await setUp('live')
    await signIn()
    const waiting = await actions.propose('ann', mailProposal)
    // Copies each action and activity record 600 times, as succeeded and one second newer, so the
    // open action is older than all its copies.
    await store.query(
      `insert into records (owner, kind, id, updated_at, data)
       select owner, kind, id || n, now() + interval '1 s', data || jsonb_build_object('id', id || n, 'status', 'succeeded')
       from records, generate_series(1, 600) n where kind in ('actions', 'activity')`,
    )
    const snapshot = await workspace.snapshot('ann')
    // 500 closed actions and the open one, which comes last as the oldest. The activity list has
    // its one first record and all 600 copies.
    expect([snapshot.actions.length, snapshot.activity.length]).toEqual([501, 601])
    expect(snapshot.actions.at(-1)).toEqual(waiting)
  })

  test('approvals are listed though the sign-in was saved under another key', async () => {
    captureLog()
    const { workspace, store, actions, signIn } = await setUp('live')
    await signIn()
    await actions.propose('ann', mailProposal)
    // Replaces the saved sign-in with a text that cannot be decrypted. That must cost only the
    // connection, not the list of approvals.
    await store.put('ann', 'credentials', { id: 'google', secret: 'unreadable' })
    expect(await workspace.snapshot('ann')).toMatchObject({
      actions: [{ status: 'awaiting_review' }],
      connections: [{ status: 'unavailable' }, {}, {}],
    })
  })

  test('a file whose name is too long for a mail goes out under its beginning', async () => {
    const { actions, google, files, signIn } = await setUp('live')
    await signIn()
    // In UTF-8 each of the 70 characters takes 3 bytes, which makes 215 with the "x" and the
    // ending. The mail keeps 58 of them: 1 + 174 + 4 = 179 bytes, with ".pdf" intact and no
    // character cut in half.
    const { id } = await files.import('ann', `x${'表'.repeat(70)}.pdf`, await createSamplePdf(), '上传')
    const data = { ...mailProposal.data, attachmentIds: [id] }
    expect(await actions.perform('ann', { kind: 'email.send', data })).toMatchObject({ status: 'succeeded' })
    const { attachments } = await PostalMime.parse(Buffer.from(google.sent[0]?.raw ?? '', 'base64url'))
    expect(attachments).toMatchObject([{ filename: `x${'表'.repeat(58)}.pdf` }])
  })

  test('what the user reviews is the event at Google, and a series is refused before that', async () => {
    const { actions, google, signIn } = await setUp('live')
    await signIn()
    // The proposal calls the event by another title. The action must show the one Google has, and
    // note its etag as the version that was reviewed.
    const { etag } = google.putEvent('e', { summary: '董事会' })
    expect(await actions.propose('ann', deletion)).toMatchObject({
      data: { title: '董事会' },
      target: { timeZone: 'Asia/Shanghai' },
      targetVersion: etag,
    })
    // An event that names a series is refused when proposed, so the user never gets to review it.
    google.putEvent('e', { recurringEventId: 'series' })
    await expect(actions.propose('ann', change)).rejects.toMatchObject({ name: 'RecurringEventError' })
    const attached = { ...mailProposal, data: { ...mailProposal.data, attachmentIds: ['none'] } }
    await expect(actions.propose('ann', attached)).rejects.toMatchObject({ status: 404 })
  })

  test.each([change, deletion])('$kind leaves an event alone that changes at the last moment', async (proposal) => {
    const { actions, google, signIn, approve } = await setUp('live')
    await signIn()
    google.putEvent('e')
    const action = await actions.propose('ann', proposal)
    // Set after the proposal, so the event changes between review and writing. The etag that was
    // noted no longer fits, and Google answers 412. void makes the hook return undefined, which
    // lets the usual answer follow.
    google.beforeAnswer = () => void google.putEvent('e', { summary: 'theirs' })
    expect(await approve(action)).toMatchObject({ status: 'failed', error: expect.stringContaining('(412)') })
  })

  test('nothing is written without the scope, over another connection or without a reviewed version', async () => {
    const { workspace, actions, google, signIn } = await setUp('live')
    // Signed in for reading only, so both proposals fail at execution with the text that asks for
    // write access.
    await signIn(false)
    for (const proposal of [mailProposal, creation]) {
      expect(await actions.perform('ann', proposal)).toMatchObject({ status: 'failed', error: texts.writeAccessNeeded })
    }
    await signIn()
    // "earlier" is not the id of the current connection. The call after it has the right id but no
    // version, and is refused for that.
    await expect(workspace.execute('ann', deletion, 'earlier', 'v1')).rejects.toThrow(texts.googleAccountChanged)
    const connection = await workspace.connection('ann')
    await expect(workspace.execute('ann', deletion, connection?.id)).rejects.toThrow(texts.calendarReviewOutdated)
    // The refusals came before any request: Google saw neither a calendar call nor a sending.
    expect(google.count(/calendar|send/)).toBe(0)
  })

  test.each([creation, change, deletion])('$kind succeeds though its local copy fails', async (proposal) => {
    const log = captureLog()
    const { actions, google, store, signIn } = await setUp('live')
    await signIn()
    google.putEvent('e')
    // Bound before the spy replaces it, so that records of other kinds are still saved. The second
    // argument is the kind, and only "events" fails.
    const put = store.put.bind(store)
    const diskFull = () => Promise.reject(new Error('disk full'))
    vi.spyOn(store, 'put').mockImplementation((...args) => (args[1] === 'events' ? diskFull() : put(...args)))
    vi.spyOn(store, 'remove').mockImplementation(diskFull)
    // The change at Google is what counts. A failed copy leaves the action succeeded and shows up
    // only as one line in the log.
    expect(await actions.perform('ann', proposal)).toMatchObject({ status: 'succeeded' })
    expect(log.lines()).toMatchObject([{ context: { phase: 'copy calendar event' } }])
  })
})
