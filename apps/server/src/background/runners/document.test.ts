/*
 * Runs document tasks from the mail with a form to the filled PDF that goes back as a reply, and
 * checks above all that nothing is sent twice or to the wrong person. Most tests create a task
 * through the API, let `bench.run` take it one step on, and answer, approve or retry in between.
 * What was sent is read from the stored mails, so failures are brought about by making
 * `actions.perform` or `workspace.execute` fail once. The last test gets the same from the task
 * agent, with scripted model answers.
 */
import type { MailMessage } from '@assistant/domain/mail'
import { expect, test, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type BenchOptions, backgroundBench, finishing, owner } from '../../../test/background.ts'
import type { Answer } from '../../../test/provider.ts'
import type { Idea } from '../ideas/types.ts'
import { LostLeaseError } from '../tasks/run.ts'

const texts = zhCN.tasks

/** The sample workspace, whose first mail has a form. */
async function withMail(options?: BenchOptions) {
  // The name of a text field is taken from the sample PDF itself, so `fields` is an input that
  // fills this form without a further question.
  const bench = await backgroundBench(options)
  await bench.workspace.ensureSample(owner, bench.actions)
  const [form] = await bench.files.list(owner)
  const field = String(form?.fields.find(({ type }) => type === 'text')?.name)
  return {
    bench,
    fileId: String(form?.id),
    fields: { [field]: 'Lin' },
    // `input` is spread last, so a test can replace `messageId` as well as add to it.
    create: (input: object) =>
      bench.post('/tasks', { prompt: '填表', kind: 'document', input: { messageId: 'sample-form', ...input } }),
    // Sent mails lie in the same collection as received ones and differ by their label.
    sent: async () =>
      (await bench.store.list<MailMessage>(owner, 'mail')).filter(({ label }) => label.startsWith('Sent')),
  }
}

test('a form is asked about, filled in and sent back once, also when a run is cut off after the sending', async () => {
  const { bench, fields, create, sent } = await withMail()
  await bench.store.put(owner, 'mail', { id: 'sample-form', replyTo: ['forms@school.example'] })
  const task = await bench.run(await create({}))
  // Without `fields` the task stops and asks, and the question names the field that is missing.
  expect(task).toMatchObject({ status: 'waiting_input', question: expect.stringContaining(Object.keys(fields).join()) })
  await bench.post(`/tasks/${task.id}/input`, { answer: '填好了', fields })

  // Bound before the spy takes its place; called through `bench.actions` inside the mock, it would
  // reach the spy instead.
  const perform = bench.actions.perform.bind(bench.actions)
  // The reply goes out and only then is the lease lost, the worst moment for a cut. The task is
  // queued again rather than failed, and the next run must finish without another reply.
  vi.spyOn(bench.actions, 'perform').mockImplementationOnce(async (...args) => {
    await perform(...args)
    throw new LostLeaseError()
  })
  expect((await bench.run(task)).status).toBe('queued')
  const { status, artifactIds, evidence } = await bench.run(task)
  expect([status, evidence[0]?.id]).toEqual(['succeeded', 'sample-form'])
  // Matching against an array also checks its length: exactly one reply, with the task's own
  // artifact attached.
  expect(await sent()).toMatchObject([
    { to: ['forms@school.example'], subject: expect.stringMatching(/^Re: 请填写/), attachments: artifactIds },
  ])
  // The empty form and one filled copy: the second run made no copy of its own.
  expect(await bench.files.list(owner)).toHaveLength(2)
  expect((await bench.overview.detail(owner, task.id)).files).toMatchObject([
    { url: expect.stringContaining('signature') },
  ])
})

test('nobody who writes in a sender’s name gets the filled form', async () => {
  const { bench, fields, create, sent } = await withMail()
  // This reply address has another domain than the sender's, so the reply goes to the sender. In
  // the test above the domain is the same and the reply address is used.
  await bench.store.put(owner, 'mail', { id: 'sample-form', replyTo: ['office@school-mail.example'] })
  await bench.run(await create({ fields }))
  expect(await sent()).toMatchObject([{ to: ['office@school.example'] }])
})

// A refusal may be tried again, which makes two sendings. With `outcomeUnknown` the mail may
// already be with its recipient, so the retry fails without a second attempt.
test.each([
  ['was refused', {}, 'succeeded', 2],
  ['may have gone out', { outcomeUnknown: true }, 'failed', 1],
])('a retry after a reply that %s', async (_, how, status, sendings) => {
  const { bench, fields, create } = await withMail()
  const send = vi.spyOn(bench.workspace, 'execute').mockRejectedValueOnce(Object.assign(new Error('HTTP 429'), how))
  const task = await bench.run(await create({ fields }))
  expect(task).toMatchObject({ status: 'failed', error: expect.stringContaining('HTTP 429') })
  await bench.post(`/tasks/${task.id}/control`, { action: 'retry' })
  expect((await bench.run(task)).status).toBe(status)
  expect(send).toHaveBeenCalledTimes(sendings)
})

test('an accepted idea shows the reply before it sends it, also after its card has expired', async () => {
  const { bench, fields, sent } = await withMail()
  const { post, actions, store } = bench
  const idea = (await post<Idea[]>('/ideas/refresh')).find(({ kind }) => kind === 'document')
  const { taskId = '' } = await post<Idea>(`/ideas/${idea?.id}`, { action: 'accept' })
  const run = () => bench.run({ id: taskId })
  await run()
  await post(`/tasks/${taskId}/input`, { answer: '填好了', fields })
  // A task from an accepted idea stops for approval once it has its values, and nothing is sent
  // yet. Those created directly in the other tests send without this stop.
  const waiting = await run()
  expect([waiting.status, await sent()]).toEqual(['waiting_approval', []])

  // Moves the card's end into the past. The run then fails, and a retry has to lead to a card that
  // can be approved, not to a sending.
  await store.put(owner, 'actions', { id: String(waiting.actionId), expiresAt: '2020-01-01T00:00:00Z' })
  expect((await run()).status).toBe('failed')
  await post(`/tasks/${taskId}/control`, { action: 'retry' })
  const { actionId, status } = await run()
  expect(status).toBe('waiting_approval')

  vi.spyOn(bench.workspace, 'execute').mockRejectedValueOnce(new Error('HTTP 429'))
  const approve = async (id: unknown) => {
    // The decision needs the hash of the action as it is now, so it is read right before
    // approving.
    const { hash } = await actions.expireIfDue(owner, String(id))
    await actions.decide(owner, String(id), hash, 'approve')
    return run()
  }
  expect((await approve(actionId)).status).toBe('failed')
  await post(`/tasks/${taskId}/control`, { action: 'retry' })
  // After the failed sending the earlier approval doesn't carry over: the retry is run up to a new
  // card, and that one is approved.
  const { artifactIds } = await approve((await run()).actionId)
  expect(await sent()).toMatchObject([{ attachments: artifactIds }])
  expect((await bench.task(taskId)).status).toBe('succeeded')
})

test('values that the form cannot show are asked for again', async () => {
  const { bench, fields, create } = await withMail()
  // The form can't show the Chinese name, so the task asks again instead of sending a form with a
  // gap. The answer in Latin letters goes through.
  const task = await bench.run(await create({ fields: { ...fields, participant_name: '林小雨' } }))
  expect(task).toMatchObject({ status: 'waiting_input', question: expect.stringContaining(texts.valuesRefused) })
  expect(task.state.missingFields?.length).toBeGreaterThan(0)
  await bench.post(`/tasks/${task.id}/input`, { answer: '用拼音', fields })
  expect((await bench.run(task)).status).toBe('succeeded')
})

test('a reply to a reply keeps its subject', async () => {
  const { bench, fields, create, sent } = await withMail()
  // The prefix is recognised in capitals too: the subject stays `RE: 表格` and doesn't become `Re:
  // RE: 表格`.
  await bench.store.put(owner, 'mail', { id: 'sample-form', subject: 'RE: 表格' })
  await bench.run(await create({ fields, reply: '请查收' }))
  expect(await sent()).toMatchObject([{ subject: 'RE: 表格', body: '请查收' }])
})

test('nothing is sent without a mail, a form, proper values or the account that the task was made under', async () => {
  const { bench, fields, create, sent } = await withMail()
  const failure = async (input: object) => (await bench.run(await create(input))).error
  expect(await failure({ messageId: 'none' })).toBe(texts.chooseMail)
  expect(await failure({ messageId: 'sample-coffee' })).toBe(texts.noPdf)
  // A number is no proper value for a field, and the error names the path to it.
  expect(await failure({ fields: { name: 7 } })).toContain('fields.name')

  // The order matters: the task is created under the first connection, and only then does the
  // account change. The other way round there would be no difference to notice.
  const task = await create({ fields })
  await bench.store.put(owner, 'settings', { id: 'google', connectionId: 'another' })
  expect((await bench.run(task)).error).toBe(texts.googleChanged)
  expect(await sent()).toEqual([])
})

test('the task agent fills a form and sends a mail once, however many of its runs ask for it', async () => {
  const { bench, fileId, fields, sent } = await withMail({ config: { googleWorkspace: true } })
  const work: Answer = {
    toolCalls: [
      { name: 'read_mail_thread', args: { threadId: 'sample-form-thread' } },
      { name: 'import_pdf', args: { reference: fileId } },
      { name: 'fill_pdf', args: { fileId, fields } },
      { name: 'prepare_email', args: { to: ['li@example.com'], bcc: ['wu@example.com'], subject: '表', body: '好了' } },
    ],
  }
  // The first run uses two answers, the tool calls and an error that ends it. The retry asks for
  // the same work again and then finishes.
  bench.script.push(work, { error: { status: 400 } }, work, finishing('好了'))
  const fill = vi.spyOn(bench.files, 'fill')
  const task = await bench.run(await bench.post('/tasks', { prompt: 'p' }))
  await bench.post(`/tasks/${task.id}/control`, { action: 'retry' })

  expect(await bench.run(task)).toMatchObject({ status: 'succeeded', evidence: [{ kind: 'mail' }, { kind: 'mail' }] })
  expect(await bench.timeline(task)).not.toContain(texts.toolFailed('import_pdf'))
  expect(fill).toHaveBeenCalledOnce()
  expect(await sent()).toHaveLength(1)
  // Requests 0 and 2 are the ones that open the two runs. Only the second run is told what was
  // carried out before.
  const [first, again] = [0, 2].map((index) => bench.taskRequests[index]?.body.messages[0]?.content)
  expect(first).not.toContain('alreadyCarriedOut')
  // Compared as JSON text, so the keys have to stand in the same order as in the prompt.
  const mail = {
    title: zhCN.server.sendTitle('表'),
    to: ['li@example.com'],
    bcc: ['wu@example.com'],
    status: 'succeeded',
  }
  expect(again).toContain(`"alreadyCarriedOut":${JSON.stringify([mail])}`)
  // `prepare_email` is the last call of the batch, so its result is the last message: the repeated
  // call is answered with the success of the first.
  expect(bench.taskRequests[3]?.body.messages.at(-1)?.content).toContain('"status":"succeeded"')
})
