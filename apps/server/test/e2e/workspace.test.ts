/** Mail and calendar on the started server: the sample workspace, and a live one with a stand-in for Google. */
import { createSamplePdf } from '@assistant/integrations/pdf'
import PostalMime from 'postal-mime'
import { expect, test } from 'vitest'
import type { ActionRecord } from '#chat/actions/types.ts'
import type { WorkspaceSnapshot } from '#connections/workspace/snapshot.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { mailProposal } from '../actions.ts'
import { GoogleStandIn } from '../google.ts'
import type { Answer } from '../provider.ts'
import {
  calling,
  DATABASES,
  model,
  newInstallation,
  newInstallationOn,
  SCENARIO,
  start,
  startAndSignIn,
  User,
} from './user.ts'

/**
 * The hash sent back is the one the action was shown with, so the approval applies to that exact
 * content. A missing action leads to a path with "undefined", and not to a crash here.
 */
const approve = (user: User, action: ActionRecord | undefined) =>
  user.call<ActionRecord>('POST', `/actions/${action?.id}/decide`, { hash: action?.hash, decision: 'approve' })

test('a sample start shows mail, events, a form and a waiting proposal', SCENARIO, async () => {
  const user = new User(await start(await newInstallation({ WORKSPACE_MODE: 'sample' })))
  // Two sign-ins run at the same moment on a fresh server. `Promise.all` rejects if either of them
  // fails.
  await Promise.all([user.server.signIn(''), user.server.signIn('')])

  const shown = await user.call<WorkspaceSnapshot>('GET', '/workspace')
  // Matching on `length` fixes how many items there are without fixing what they say. The literal
  // arrays are stricter: exactly one file and one action.
  expect(shown).toMatchObject({
    mail: { length: 4 },
    events: { length: 3 },
    files: [{ fields: { length: 6 } }],
    actions: [{ kind: 'calendar.create', status: 'awaiting_review' }],
  })
  // All the mails together have a single attachment, and it is the same file that the workspace
  // lists.
  expect(shown.mail.flatMap(({ attachments }) => attachments)).toEqual([shown.files[0]?.id])
  const { ideas } = await user.call<{ ideas: { kind: string }[] }>('GET', '/agent')
  expect(ideas.map(({ kind }) => kind).sort()).toEqual(['agent', 'document'])

  expect(await approve(user, shown.actions[0])).toMatchObject({ status: 'succeeded' })
  // The three sample events and the one just approved make four.
  expect(await user.call('GET', '/calendar/events')).toHaveLength(4)
  await user.stopServer()
})

test.for(DATABASES)(
  'the agent answers a mail, and every write happens at most once (%s)',
  SCENARIO,
  async (database, context) => {
    const google = new GoogleStandIn()
    const pdf = await createSamplePdf()
    google.receive('m1', pdf)
    // A reference joins the message's id and the attachment's name. The same string must come out
    // of reading the thread and be accepted by the import.
    const reference = 'm1:同意书 (1).pdf'
    const { env, cutConnections } = await google.listen()
    const script: (Answer | string)[] = []
    // The array is read anew at each request, so calls can be added as the test goes on. Once it
    // is empty every request gets a closing word, which ends the turn without being scripted.
    const provider = await model(() => script.shift() ?? '好了。')
    const user = await startAndSignIn(
      await newInstallationOn(database, context, { ...provider.env, ...env, GOOGLE_WORKSPACE: 'true' }),
    )

    const [state, code] = google.consent(await user.call('POST', '/google/connect', { capability: 'write' }))
    const back = await fetch(`${user.server.url}/api/google/callback?state=${state}&code=${code}`)
    expect(await back.text()).toBe(zhCN.server.googleConnectedPage)

    const page = user.page('t')
    // Each call is an answer of its own, so the model is asked again after every result: search,
    // read, import, and then the closing word.
    script.push(calling('search_mail', { query: '同意书' }), calling('read_mail_thread', { threadId: 'thread-m1' }))
    script.push(calling('import_pdf', { reference }))
    expect(await page.say('把学校的同意书存下来')).toBe('finished')
    expect(page.resultOf('search_mail')).toMatchObject({ matches: [{ threadId: 'thread-m1', sender: 'School' }] })
    expect(page.resultOf('read_mail_thread')).toMatchObject({
      messages: [{ attachments: [reference] }],
    })

    const { files, profile } = await user.call<WorkspaceSnapshot>('GET', '/workspace')
    expect(profile.email).toBe(google.account)
    const reply = { to: ['office@school.example'], subject: 'Re: 参观同意书', body: '见附件。', replyToMessageId: 'm1' }
    // The attachment is named by the id the import gave it in the workspace, not by its mail
    // reference.
    script.push(calling('prepare_email', { ...reply, attachmentIds: [files[0]?.id] }))
    await page.say('回给学校')
    expect(page.resultOf('prepare_email')).toEqual({ status: 'succeeded', result: zhCN.server.gmailSent('sent-1') })
    expect(google.sent).toMatchObject([{ threadId: 'thread-m1' }])
    // Gmail takes a whole message as base64url text. Parsing it again checks what the receiver
    // would see, including the header that keeps the reply in the school's thread.
    const read = await PostalMime.parse(Buffer.from(String(google.sent[0]?.raw), 'base64url'))
    expect(read).toMatchObject({
      from: { address: google.account },
      subject: reply.subject,
      inReplyTo: '<m1@school.example>',
      text: expect.stringContaining(reply.body),
      attachments: [{ filename: '同意书 (1).pdf', mimeType: 'application/pdf' }],
    })
    expect(Buffer.from(read.attachments[0]?.content as ArrayBuffer).equals(pdf)).toBe(true)

    const deletion = { kind: 'calendar.delete', data: { calendarId: 'primary', eventId: 'e', title: '' } }
    google.putEvent('e', { summary: '例会' })
    // The proposal is made while the event is called 例会, and the event is renamed before the
    // approval. The approval must then fail, and the count below shows that no DELETE was even
    // tried.
    const reviewed = await user.call<ActionRecord>('POST', '/actions', deletion)
    google.putEvent('e', { summary: '董事会' })
    expect(await approve(user, reviewed)).toMatchObject({ status: 'failed', error: expect.stringContaining('changed') })
    expect(google.count(/^DELETE/)).toBe(0)
    // A fresh proposal is based on the renamed event, so the same deletion now goes through.
    expect(await approve(user, await user.call('POST', '/actions', deletion))).toMatchObject({ status: 'succeeded' })
    expect(google.events.size).toBe(0)

    google.beforeAnswer = (request) => void (request.endsWith('/send') && cutConnections())
    // The model asks for the same mail twice. The earlier reply and one report make two sent
    // mails; a third would mean that the unknown outcome had been tried again.
    script.push(calling('prepare_email', mailProposal.data), calling('prepare_email', mailProposal.data))
    await page.say('发周报')
    expect(page.resultOf('prepare_email')).toMatchObject({ status: 'outcome_unknown' })
    expect(google.sent).toHaveLength(2)

    await user.call('POST', '/google/disconnect')
    expect(google.revoked).toEqual(google.issued.refresh)
    expect(await user.call('GET', '/workspace')).toMatchObject({ mail: [], profile: { email: '' } })
    await user.stopServer()
  },
)
