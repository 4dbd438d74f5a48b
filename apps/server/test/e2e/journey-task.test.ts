/** The user asks for something that takes a while: a form from a mail is filled in, paid for and sent back. */
import { existsSync } from 'node:fs'
import { createSamplePdf, inspectPdf } from '@assistant/integrations/pdf'
import PostalMime from 'postal-mime'
import { expect, test } from 'vitest'
import type { Task } from '#background/tasks/types.ts'
import type { ActionRecord } from '#chat/actions/types.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { asking, finishing, NO_SUGGESTIONS } from '../background.ts'
import { GoogleStandIn } from '../google.ts'
import { macHome, onMac } from '../mac/index.ts'
import { lacks } from '../programs.ts'
import type { Answer, ProviderRequest } from '../provider.ts'
import { calling, model, newInstallation, SCENARIO, shownIn, startAndSignIn } from './user.ts'

/**
 * The evidence must match, word for word, how the question and its answer stand in the request
 * that asks for lessons.
 */
const LESSON = {
  content: '学校的同意书要填孩子的姓名',
  basis: '问过用户',
  evidence: '孩子叫什么？ → Ming',
  verified: true,
}
/**
 * The keys stand in the order in which the task passes through them. The checks at the end compare
 * both keys and values in that order.
 */
const TOLD = { waiting_input: '孩子叫什么呀？', waiting_approval: '门票等你批准', succeeded: '同意书交了' }

/** Starts from the top in every run, as a forgetful model would: the server has to keep each step from happening twice. */
function working(request: ProviderRequest): Answer {
  // Each result is known by its position, and a missing one marks the next step to take. This
  // works because a run takes its steps in a fixed order and begins with no results.
  const [thread, form, filled, paid, sent] = toolAnswers(request)
  if (!thread) return calling('read_mail_thread', { threadId: 'thread-m1' })
  const [mail] = thread.messages
  // Once it has been imported, the mail names the file in the library.
  const [pdf] = mail.attachments
  // In the first run the attachment is a reference that has to be imported. In later runs it is an
  // object with the id of the file, which is only looked at, so no second copy appears.
  if (!form) {
    return typeof pdf === 'string'
      ? calling('import_pdf', { reference: pdf })
      : calling('inspect_pdf', { fileId: pdf.fileId })
  }
  // Takes letters of any script up to the first other character, so "用户回答：Ming" gives "Ming".
  // Without an answer in the prompt, the task asks and waits.
  const name = /用户回答：(\p{L}+)/u.exec(shownIn(request))?.[1]
  if (!name) return asking('孩子叫什么？')
  if (!filled) return calling('fill_pdf', { fileId: form.id, fields: { participant_name: name } })
  // The ledger gets a line each time the command runs, whether or not the purchase succeeds. The
  // operation id is the same in each run, so the server can tell a repetition from a new command.
  if (!paid)
    return calling('run_computer_command', { command: 'mas purchase 1; echo paid >>ledger', operationId: 'pay' })
  const reply = { to: [mail.from], subject: `Re: ${mail.subject}`, body: '见附件。', replyToMessageId: mail.id }
  return sent ? finishing(sent.result) : calling('prepare_email', { ...reply, attachmentIds: [filled.id] })
}

/**
 * Tells by the tools on offer who is asking: the task, a request without tools that wants JSON,
 * the user's own turn, or a turn in which the server wakes the agent.
 */
function agent(request: ProviderRequest): Answer | string {
  const { messages, tools } = request.body
  const offers = (name: string) => tools?.some((tool) => tool.function.name === name)
  const shown = shownIn(request)
  if (offers('finish_task')) return working(request)
  if (!tools) return shown.includes(LESSON.evidence) ? JSON.stringify({ lessons: [LESSON] }) : NO_SUGGESTIONS
  // A tool result at the end means that this turn has done its one thing, so the agent closes it.
  const acted = messages.at(-1)?.role === 'tool'
  if (!offers('send_message')) return acted ? '交给后台了' : calling('delegate_task', { prompt: '办好学校的同意书' })
  // Earlier news stays in the conversation, so the last status counts. After a question and an
  // approval, the text holds both, and waiting_approval is the one to tell.
  const status = shown.match(/waiting_input|waiting_approval|succeeded/g)?.at(-1)
  return acted ? '' : calling('send_message', { message: Object(TOLD)[String(status)] })
}

/** A tool's error fails the request, and with it the task. */
function toolAnswers({ body }: ProviderRequest) {
  const answers = body.messages.filter(({ role }) => role === 'tool').map(({ content }) => JSON.parse(String(content)))
  // A result without an error adds nothing to the list, so a failure shows the error's own text.
  expect(answers.flatMap(({ error }) => error ?? [])).toEqual([])
  return answers
}

test.skipIf(lacks('zsh', 'bwrap', 'unshare')).for([
  { how: 'on one server', killed: false },
  { how: 'with a kill at each wait', killed: true },
])('a task asks, waits for an approval, acts once and is told once, $how', SCENARIO, async ({ killed }) => {
  const google = new GoogleStandIn()
  google.receive('m1', await createSamplePdf())
  const provider = await model(agent)
  const { home, at, text } = macHome()
  // Extraction stays on here because the lesson from the user's answer is part of the journey.
  const env = { ...provider.env, ...(await google.listen()).env, GOOGLE_WORKSPACE: 'true', MEMORY_EXTRACTION: 'true' }
  const installation = onMac(await newInstallation(env), home)
  let user = await startAndSignIn(installation)
  let events = await user.events()
  const [state, code] = google.consent(await user.call('POST', '/google/connect', { capability: 'write' }))
  await fetch(`${user.server.url}/api/google/callback?state=${state}&code=${code}`)

  const page = user.page('school')
  expect(await page.say('帮我把学校的同意书办了')).toBe('finished')
  const { id } = page.resultOf('delegate_task') as Task
  // Reads the user variable at the time of the call, so after a restart it asks the new server.
  const task = async () => (await user.call<{ task: Task }>('GET', `/agent/tasks/${id}`)).task
  const soon = { timeout: 120_000, interval: 500 }

  // The server is killed and not stopped, so it gets no chance to finish or save anything. Both
  // variables are replaced, since the old event stream is gone as well.
  async function restart(): Promise<void> {
    await user.server.kill()
    user = await startAndSignIn(installation)
    events = await user.events()
  }
  /** A kill comes as soon as the wait is stored, wherever the telling of it has got to by then. */
  async function waits(status: 'waiting_input' | 'waiting_approval'): Promise<Task> {
    await events.sees('task.updated', { id, status })
    if (killed) await restart()
    // Polls the stored words and not an event, because the message may have been sent before the
    // restart or only after it.
    await expect.poll(() => user.words('school'), soon).toContain(TOLD[status])
    // This second kill comes after the telling, and the message must not be repeated because of
    // it.
    if (killed) await restart()
    return task()
  }

  expect(await waits('waiting_input')).toMatchObject({
    question: '孩子叫什么？',
    evidence: [{ kind: 'mail', id: 'm1' }],
  })
  await user.call('POST', `/agent/tasks/${id}/input`, { answer: 'Ming' })

  const { actionId } = await waits('waiting_approval')
  // Until the user approves, nothing has been paid and no mail has left.
  expect([existsSync(at('ledger')), google.sent]).toEqual([false, []])
  const { actions } = await user.call<{ actions: ActionRecord[] }>('GET', '/workspace')
  // One action in the list means that the restarts didn't ask for the same approval twice.
  expect(actions).toMatchObject([{ id: actionId, status: 'awaiting_review' }])
  await user.call('POST', `/actions/${actionId}/decide`, { hash: actions[0]?.hash, decision: 'approve' })

  // Waiting for the lesson first means that the last kill can't prevent it from being learned.
  await expect
    .poll(() => user.call('GET', '/agent/memories'), soon)
    .toMatchObject({ memories: [{ kind: 'lesson', text: LESSON.content }] })
  if (killed) await restart()
  await expect.poll(() => user.words('school'), soon).toContain(TOLD.succeeded)
  await user.stopServer()

  // A start goes over what has happened, and a stop waits for that.
  await (await startAndSignIn(installation)).stopServer()
  user = await startAndSignIn(installation)
  expect(await user.words('school')).toEqual(['帮我把学校的同意书办了', '交给后台了', ...Object.values(TOLD)])
  // The agent says one thing in a turn, however often a result stands in what woke it.
  const briefings = (await user.messages('school')).filter(({ role }) => role === 'user').map(({ content }) => content)
  // Looks behind each status key for its word. The user's own request has none, so what remains is
  // one briefing for each stage.
  expect(briefings.join().match(/(?<="status":")\w+/g)).toEqual(Object.keys(TOLD))
  // The newest comes first, and the length of the list counts too, so a notification sent twice
  // would fail here.
  expect(await user.call('GET', '/agent/notifications')).toMatchObject([
    { body: zhCN.server.gmailSent('sent-1') },
    { title: zhCN.tasks.readyForReview },
    { body: '孩子叫什么？' },
  ])
  // One run led to the question, one to the approval and one to the end. The number is the same
  // with and without kills.
  expect(await task()).toMatchObject({ status: 'succeeded', attempts: 3 })
  // The two files are the imported form and its filled copy, although the steps that made them
  // came up in more than one run.
  expect(await user.call('GET', '/workspace')).toMatchObject({ files: { length: 2 } })
  expect([text('ledger'), google.sent.length]).toEqual(['paid\n', 1])
  // The mail is taken apart as its receiver would do it, to see that the filled form was attached
  // and not the blank one.
  const { attachments } = await PostalMime.parse(Buffer.from(String(google.sent[0]?.raw), 'base64url'))
  const { fields } = await inspectPdf(new Uint8Array(attachments[0]?.content as ArrayBuffer))
  expect(fields[0]).toMatchObject({ name: 'participant_name', value: 'Ming' })
  await user.stopServer()
})
