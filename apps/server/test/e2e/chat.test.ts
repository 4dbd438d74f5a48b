/** Conversations with the started server, held by the public AG-UI client. */
import { randomUUID } from 'node:crypto'
import { encodeZovAction, zovToolResultSchema } from '@assistant/domain/zov'
import { expect, test } from 'vitest'
import type { ModelSettings } from '#chat/models/profile.ts'
import type { UsageSummary } from '#core/usage/usage.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type Answer, Hold, PROVIDER_KEY } from '../provider.ts'
import { calling, model, newInstallation, SCENARIO, shownIn, startAndSignIn } from './user.ts'

const todos = [{ content: '订票', status: 'in_progress' }]

test('a conversation: tools, a second page, a stop, a choice; then its events and its usage', SCENARIO, async () => {
  // The provider takes its answers from this same array, so each part of the test pushes what its
  // next turn needs.
  const answers: (Answer | string)[] = []
  const provider = await model(answers)
  const user = await startAndSignIn(await newInstallation(provider.env))
  const events = await user.events()
  const page = user.page('trip')

  // A tool runs, and a page that comes in mid-answer gets all of it.
  const midAnswer = new Hold()
  // A tool call makes the server ask the model again with the result, so this one turn uses up
  // both answers.
  answers.push({ text: '先记一下。', ...calling('todo_write', { todos }) }, { text: ['记好', midAnswer, '了。'] })
  const turn = page.say('帮我安排去杭州')
  // Waiting for these words makes sure that the second page joins in the middle of the answer.
  await page.sees('记好')
  const second = user.page('trip')
  const joined = second.join()
  await second.sees('记好')
  // A message during a running turn is refused, not queued, and leaves no trace: the words
  // compared next don't contain it.
  expect(await user.page('trip').say('插一句')).toBe('THREAD_ALREADY_RUNNING')
  midAnswer.release()
  expect([await turn, await joined]).toEqual(['finished', 'finished'])
  // Three views have to agree: the page that asked, the page that joined, and the stored thread.
  for (const words of [page.words, second.words, await user.words('trip')]) {
    expect(words).toEqual(['帮我安排去杭州', '先记一下。', '记好了。'])
  }
  expect(provider.requests[1]?.body.messages).toContainEqual(
    expect.objectContaining({ role: 'tool', content: JSON.stringify({ todos }) }),
  )
  expect(await user.call('GET', '/copilotkit/threads/trip/todos')).toEqual({ todos })

  // A stop hangs up on the provider and keeps what was said.
  answers.push({ text: ['第一天', new Hold()] })
  const stopped = page.say('写个行程')
  await page.sees('第一天')
  await page.stop()
  expect(await stopped).toBe('finished')
  // The held answer isn't released, so the request stays open until the server hangs up.
  await provider.requests[2]?.closed
  // Skips the three entries of the first turn. The half answer is kept as it stood.
  expect((await user.words('trip')).slice(3)).toEqual(['写个行程', '第一天'])

  // The click on a choice reaches the model as a sentence.
  const options = ['高铁', '飞机'].map((label) => ({ label, details: [], sources: [] }))
  const question = { message: '怎么去？', context: '去杭州', title: '交通', control: 'clarification', options }
  // The first two answers belong to this turn, the call and the words after it. The third waits
  // for the click.
  answers.push({ text: '有两种走法。', ...calling('present_choices', question) }, '选一个吧。', '那就坐飞机。')
  expect(await page.say('先定交通')).toBe('finished')
  // The model learns that the user stopped the last turn. The sentence is escaped as in JSON but
  // loses its outer quotes, so that it matches inside a longer string.
  expect(shownIn(provider.requests[3])).toContain(JSON.stringify(zhCN.threads.stoppedByUser(true)).slice(1, -1))
  const { panel } = zovToolResultSchema.parse(page.resultOf('present_choices'))
  if (!panel) expect.unreachable('No panel is showing')
  // The question was sent without ids, so the option's id has to come from the tool's result.
  const optionId = panel.options.find(({ label }) => label === '飞机')?.id
  const { id: panelId, threadId, candidateSetVersion } = panel
  const click = encodeZovAction({ panelId, threadId, candidateSetVersion, optionId })
  expect(await page.say(click)).toBe('finished')
  const heard = provider.requests.at(-1)?.body.messages.findLast(({ role }) => role === 'user')?.content
  expect(heard).toContain('飞机')
  expect(heard).not.toContain(click)
  // The thread keeps the encoded click, although the model was shown a sentence in its place.
  expect((await user.words('trip')).slice(-2)).toEqual([click, '那就坐飞机。'])

  // A page that lost its event stream gets what it missed, and then what is new.
  await events.sees('todos.updated', { threadId: 'trip', todos })
  const lastSeen = events.received.findIndex(({ type }) => type === 'todos.updated')
  // Hands over the id of the last event seen, so the stream should begin with the one after it.
  const resumed = await user.events(events.received[lastSeen]?.id)
  answers.push('你好。')
  await user.page('other').say('你好')
  // Both streams must have caught up before they are compared, or one might just be slower.
  for (const stream of [events, resumed]) await stream.sees('run.finished', { threadId: 'other' })
  // Equal to the rest of the first stream: no gap, and the event with the given id doesn't come
  // twice.
  expect(resumed.received).toEqual(events.received.slice(lastSeen + 1))
  // The tool turn, the stopped one, the choice, the click and the other thread. The refused
  // message started no run.
  expect(events.of('run.finished')).toHaveLength(5)

  // Six calls reported 10 and 5 tokens each; the stopped one never said.
  const { totals } = await user.call<UsageSummary>('GET', '/usage')
  // The tool turn and the choice took two calls each, the click and the other thread one each.
  // That makes six: 60 and 30 tokens.
  expect(totals).toMatchObject({ runs: 5, promptTokens: 60, completionTokens: 30, unknownCalls: 1 })
  expect(await user.call('GET', '/copilotkit/threads?agentId=default')).toMatchObject({
    threads: [{ id: 'other' }, { id: 'trip', name: '帮我安排去杭州' }],
  })
  await user.stopServer()
})

test('a thread goes on when its photos outgrow what other requests may bring', SCENARIO, async () => {
  const provider = await model(['好看。', '也好看。', '在。'])
  const user = await startAndSignIn(await newInstallation({ ...provider.env, MEMORY_EXTRACTION: 'false' }))
  // Each picture has 7 million characters and each request carries the whole thread, so the third
  // brings about 14 million for a short question.
  const source = { type: 'data', mimeType: 'image/png', value: 'A'.repeat(7_000_000) }
  for (const content of [[{ type: 'image', source }], [{ type: 'image', source }], '在吗？']) {
    // As the public client does, with all that the thread has.
    const messages = [...(await user.messages('t')), { id: randomUUID(), role: 'user', content }]
    const turn = await user.server.request('POST', '/api/copilotkit/agent/default/run', { threadId: 't', messages })
    // Reading the body to its end also waits for the run, so the next round finds this answer in
    // the thread.
    expect(await turn.text()).toContain('RUN_FINISHED')
  }
  expect((await user.words('t')).slice(-2)).toEqual(['在吗？', '在。'])
  await user.stopServer()
})

test('after kill -9 in mid-answer the thread shows what was said, and goes on by itself once', SCENARIO, async () => {
  // In order: the greeting, the step with the tool, the answer that the kill cuts off, its repeat
  // after the restart, and the reply to the thanks.
  const provider = await model([
    '你好！',
    { text: '先记一下。', ...calling('todo_write', { todos }) },
    { text: ['记到一半', new Hold()] },
    '记好了。',
    '不客气。',
  ])
  const options = await newInstallation(provider.env)
  const first = await startAndSignIn(options)
  const page = first.page('t')
  await page.say('你好')
  const turn = page.say('帮我订票')
  await page.sees('记到一半')
  // The embedded engine works in order: this is answered after the draft of the finished step was written.
  await first.call('GET', '/drafts')
  await first.server.kill()
  // The page's stream breaks off without a closing event, which is neither a finish nor an error
  // of the run.
  expect(await turn).toBe('cut off')

  // Ends with the finished step. The half answer `记到一半` isn't part of it, and the resumed turn
  // writes a new one in its place.
  const said = ['你好', '你好！', '帮我订票', '先记一下。']
  const passive = await startAndSignIn({ ...options, env: { ...options.env, TASK_WORKER_ENABLED: 'false' } })
  expect(await passive.words('t')).toEqual(said)
  await passive.server.kill()
  // With the worker off the server shows the thread but asks the model nothing: the three requests
  // are those from before the kill.
  expect(provider.requests).toHaveLength(3)

  const resuming = await startAndSignIn(options)
  await (await resuming.events()).sees('proactive.message', { threadId: 't' })
  // Exactly one tool result: the turn goes on after the finished step and doesn't begin anew.
  expect(provider.requests[3]?.body.messages.filter(({ role }) => role === 'tool')).toMatchObject([
    { content: JSON.stringify({ todos }) },
  ])
  await resuming.server.kill()

  const last = await startAndSignIn(options)
  const reopened = last.page('t')
  // By now the turn is over, so joining just brings the stored thread and ends.
  expect(await reopened.join()).toBe('finished')
  expect(await reopened.say('谢谢')).toBe('finished')
  expect(reopened.words).toEqual([...said, '记好了。', '谢谢', '不客气。'])
  await last.stopServer()
  // Three requests before the kill, one for the resumed turn and one for the thanks. The last
  // start didn't resume a second time.
  expect(provider.requests).toHaveLength(5)
})

test('a long thread is folded for the model, and stays whole for the user and for the search', SCENARIO, async () => {
  const answers: (Answer | string)[] = []
  // Pushed answers go first. Otherwise each turn gets the same short reply, since nobody knows
  // beforehand how many chapters it takes.
  const chat = await model(() => answers.shift() ?? '收到。')
  // A provider of its own, so that summaries can be counted apart from the chat's requests.
  const summariser = await model(() => '用户在口述一份长文档。')
  const user = await startAndSignIn(await newInstallation(chat.env))
  await user.call('PUT', '/models', {
    profiles: [chat.model({ id: 'small', contextTokens: 32_000 }).profile, summariser.model({ id: 'brief' }).profile],
    roles: { chat: 'small', task: 'small', summary: 'brief', vision: 'small' },
  } satisfies ModelSettings)

  const page = user.page('long')
  const chapters: string[] = []
  // Goes on until the first summary is asked for, so the test doesn't depend on the exact point
  // where folding starts.
  while (summariser.requests.length === 0) {
    // Six characters 700 times make about 4,200 for each chapter.
    const chapter = `第${chapters.length + 1}章。${'很长的内容。'.repeat(700)}`
    // `push` returns the new length, so the loop fails at the thirtieth chapter instead of running
    // on when no summary comes.
    expect(chapters.push(chapter)).toBeLessThan(30)
    expect(await page.say(chapter)).toBe('finished')
  }
  expect(shownIn(summariser.requests[0])).toContain('第1章')

  // The next turn builds on the stored summary.
  answers.push({ text: '我找找。', ...calling('search_conversations', { query: '第1章' }) })
  await page.say('开头写了什么？')
  // Each chapter took one request, so with n chapters they have the indexes 0 to n - 1, and this
  // turn begins at n.
  const shown = shownIn(chat.requests[chapters.length])
  expect(shown).toContain('用户在口述一份长文档。')
  expect(shown).toContain(chapters.at(-1))
  // The first chapter reaches the model just through the summary, while the latest is still there
  // word for word. Later numbers such as `第11章` don't contain this text.
  expect(shown).not.toContain('第1章')
  expect(summariser.requests).toHaveLength(1)

  // The search reads the stored thread and not the folded one, so it finds what the model no
  // longer sees.
  expect(page.resultOf('search_conversations')).toMatchObject({
    hits: [{ threadId: 'long', excerpt: expect.stringContaining('第1章') }],
  })
  expect(await user.words('long')).toEqual(expect.arrayContaining(chapters))
  const { runs } = await user.call<UsageSummary>('GET', '/usage')
  expect(runs.filter(({ profileId }) => profileId === 'brief')).toMatchObject([{ threadId: 'long', promptTokens: 10 }])
  await user.stopServer()
})

test('a credential that is saved after it was typed is gone from history, log and model calls', SCENARIO, async () => {
  const password = 'tr0ub4dor&horse'
  // The password gets into an answer, a tool's arguments and a provider's error, so that there is
  // something to remove in each of these places.
  const provider = await model([
    { text: `记下了 ${password}`, ...calling('todo_write', { todos: [{ content: password, status: 'pending' }] }) },
    '好了。',
    { error: { status: 400, message: `Can’t read ${password}, sent with ${PROVIDER_KEY}` } },
    '好的。',
    '还在。',
  ])
  const options = await newInstallation(provider.env)
  const user = await startAndSignIn(options)
  const page = user.page('t')
  await page.say(`口令 ${password}`)
  expect(await page.say('再试试')).not.toBe('finished')
  // Shows that the log did hold the password before it was saved. Without this, its absence later
  // on would prove nothing.
  expect(user.log).toContain(password)

  await user.call('PUT', '/secrets/MCP_NOTES_PASSWORD', { value: password })
  // The page still holds the password in its copy of the thread, and sends that along.
  await page.say(`还是 ${password}`)
  // The old message now names the saved secret where the password stood.
  const reference = /口令 已保存为 \$\{MCP_NOTES_PASSWORD\}/
  expect(shownIn(provider.requests[3])).toMatch(reference)

  const paths = ['/t/messages', '/t/events', '/t/todos', '?agentId=default'].map((path) => `/copilotkit/threads${path}`)
  // Kept by name, so that a failure tells where the secret was found.
  const places: Record<string, unknown> = { log: user.log, model: provider.requests[3]?.body, page: page.words }
  for (const path of [...paths, '/agents', '/secrets']) places[path] = await user.call('GET', path)
  const replay = await user.events()
  await replay.sees('todos.updated')
  places.replayedEvents = replay.received
  await user.server.kill()

  const back = await startAndSignIn(options)
  // Typed once more after the restart: the new process has to know the secret from what is stored.
  await back.page('t').say(`重启后 ${password}`)
  places.restarted = [provider.requests[4]?.body, await back.messages('t')]
  expect(shownIn(provider.requests[4])).toMatch(reference)

  const leaks = Object.keys(places).filter((name) =>
    [password, PROVIDER_KEY].some((secret) => JSON.stringify(places[name]).includes(secret)),
  )
  expect(leaks).toEqual([])
})
