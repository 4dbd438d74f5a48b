import { describe, expect, it, vi } from 'vitest'
import type { BusEvent } from '#core/events/bus.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import {
  backgroundWork,
  type ChatOptions,
  chatWith,
  classmatesWith,
  OWNER,
  THREAD,
  user,
  workspaceWith,
} from '../../../../test/conversation.ts'
import { captureLog } from '../../../../test/log.ts'
import { tool } from '../../../../test/model-turn.ts'
import { defaultAgentProfile, renderRoster } from '../../agents/profile.ts'
import type { FoldingHistory } from '../../history/compress.ts'
import { type ChatMessage, estimateTokens } from '../../messages/types.ts'
import { LocalZovAdapter } from '../../zov/adapters.ts'
import { ZovService } from '../../zov/service.ts'
import type { ForwardedProps, RunInput } from '../agent.ts'
import type { ToolFamilies } from './tools/families.ts'

const { chat: texts, desktop: desktopTexts } = zhCN
/**
 * Spread at the end of the built-in tools in the expected lists; only a tool of the page comes
 * after them.
 */
const STATE_TOOLS = ['AGUISendStateSnapshot', 'AGUISendStateDelta']
const COMMAND = { kind: 'computer.command', data: { command: 'mas purchase 1', cwd: '/', reason: 'pays' } } as const

/**
 * Makes a turn one that brings a result of background work, not one in which the user speaks.
 */
const RESULT: ForwardedProps = { trigger: 'result', taskIds: ['task-1'] }
const ago = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString()

/**
 * What the system prompt starts with in both tests that compare its pieces in order.
 */
const opening = `${renderRoster(defaultAgentProfile())}\n\n${texts.dataRule}\n\n`
/**
 * The tool bears the family's name and the prompt is that name in angle brackets, so a test can
 * see where each ends up.
 */
const family = (name: string) => ({ tools: () => [tool(name)], prompt: () => `<${name}>` })
const desktopWith = (tools: () => ReturnType<typeof tool>[]) => ({ lease: () => ({ tools, release: async () => {} }) })
const calling = (name: string) => ({ text: 'On it.', toolCalls: [{ name }] })
/**
 * Throws at once instead of returning a rejected promise, so a caller must guard the call itself
 * and not only what it awaits.
 */
const broken = () => {
  throw new Error('out of order')
}

/**
 * The given config is spread last, so that a test can switch off a single setting, also by passing
 * undefined for it.
 */
function everything(config: ChatOptions['config'] = {}): ChatOptions {
  return {
    config: { googleWorkspace: true, webSearchEnabled: true, workerUrl: 'http://w', workerToken: 't', ...config },
    workspace: workspaceWith(),
    background: backgroundWork(),
    // Marks the thread "handed" as one that a classmate has handed over; the other threads stay
    // the user's own.
    classmates: () => classmatesWith('handed'),
    search: { search: broken },
    browser: { observeForThread: broken },
    families: {
      computer: family('list_dir'),
      memory: family('list_memories'),
      routines: family('list_routines'),
      skills: family('read_skill'),
      conversations: family('search_conversations'),
      todos: family('todo_write'),
      mcp: family('mcp_a_b'),
      extensions: family('find_extension'),
      connections: { ...family('list_tools'), redact: (_, text) => text },
      desktop: desktopWith(() => [tool('cu_browser_open')]),
    },
  }
}

describe('tools and system prompt', () => {
  it('are few with the default settings', async () => {
    const chat = await chatWith(['ok'], { config: { webSearchEnabled: false } })
    await chat.turn()
    // The whole list is compared, in its order: a tool that is added, dropped or moved fails here.
    expect(chat.sent().tools).toEqual([
      ...['cancel_pending_action', 'inspect_pdf', 'fill_pdf', 'save_artifact', 'agent_status', 'update_profile'],
      ...['create_goal', 'watch_page', 'delegate_task', 'send_to_agent', 'present_choices', ...STATE_TOOLS],
    ])
    // Compared in full, so that no other piece can slip into the prompt of a plain setup.
    expect(chat.sent().system).toBe(
      opening + texts.base + texts.choicesLocal + texts.choicesFixed + texts.noBrowse + texts.channels + texts.dispatch,
    )
  })

  it('have a fixed order when all exist', async () => {
    const chat = await chatWith(['ok'], everything())
    // Set after the chat is made, because the service needs the chat's own store.
    chat.services.choices = new ZovService({ store: chat.store, adapter: new LocalZovAdapter(), mode: 'live' })
    // The page offers two tools, but only open_workspace is in the list below. A page tool with a
    // name that isn't known is left out.
    await chat.turn({ tools: ['open_workspace', 'other_page_tool'].map((name) => ({ name, description: name })) })

    expect(chat.sent().tools).toEqual([
      ...['cancel_pending_action', 'list_dir', 'read_calendar', 'search_mail', 'read_mail_thread', 'prepare_email'],
      ...['prepare_event', 'import_pdf', 'inspect_pdf', 'fill_pdf', 'save_artifact', 'search_web', 'browse_web'],
      ...['agent_status', 'update_profile', 'create_goal', 'watch_page', 'list_memories', 'list_routines'],
      ...['read_skill', 'search_conversations', 'todo_write', 'mcp_a_b', 'find_extension', 'list_tools'],
      ...['cu_browser_open', 'delegate_task', 'send_to_agent', 'present_choices', ...STATE_TOOLS, 'open_workspace'],
    ])
    // Joined without separators, so the test also shows that nothing stands between two
    // neighbours. The markers of memories and routines are missing here because those sections go
    // into the turn's context.
    const pieces = [
      ...[opening, texts.base, texts.mail, texts.writeMail, texts.calendar],
      ...[texts.choices, texts.choicesBrowse, texts.choicesEnd],
      ...[texts.choicesFixed, texts.browse, texts.channels, texts.mailChannel, '<list_dir>', desktopTexts.instructions],
      ...[desktopTexts.completionInstructions, texts.search, texts.dispatch, '<mcp_a_b>', '\n\n<read_skill>'],
    ]
    expect(chat.sent().system).toContain(pieces.join(''))
  })

  // Each row gives the settings and the input, then the tools that must not be offered and the
  // texts that must not be sent. The tools and the texts have to go together, or the prompt would
  // speak of a tool that the model doesn't have.
  it.each<[string, ChatOptions['config'], Partial<RunInput>, string[], string[]]>([
    ['Google is off', { googleWorkspace: false }, {}, ['search_mail', 'prepare_email', 'import_pdf'], [texts.mail]],
    ['search is off', { webSearchEnabled: false }, {}, ['search_web'], [texts.search]],
    ['only the desktop browses', { workerToken: undefined }, {}, ['browse_web'], [texts.browse, texts.noBrowse]],
    ['the work was handed on', {}, { threadId: 'handed' }, ['send_to_agent', 'delegate_task'], [texts.dispatch]],
    ['nobody could answer a panel', {}, { threadId: 'handed' }, ['present_choices'], [texts.choicesFixed]],
    ['a result is brought', {}, { forwardedProps: RESULT }, ['present_choices'], [texts.choicesFixed]],
  ])('leave out what has no use when %s', async (_, config, input, tools, pieces) => {
    const chat = await chatWith(['ok'], everything(config))
    expect((await chat.turn(input)).said).toBe('ok')
    const { system, history, tools: offered } = chat.sent()
    // Filtering and comparing with an empty list names the offending tools when it fails, which a
    // plain true or false wouldn't.
    expect(tools.filter((name) => offered.includes(name))).toEqual([])
    // The first message is searched along with the system prompt, since the turn's context is put
    // there and a piece could have moved into it.
    expect(pieces.filter((piece) => `${system}${history[0]?.content}`.includes(piece))).toEqual([])
  })

  it('don’t deny that a remote desktop has browsers', async () => {
    const { families, ...rest } = everything({ workerToken: undefined })
    // The leased desktop brings no tools at all, so use_desktop of the computer family is the one
    // sign that browsers can be reached.
    const desktop = desktopWith(() => [])
    const chat = await chatWith(['ok'], {
      ...rest,
      families: { ...families, desktop, computer: family('use_desktop') },
    })
    await chat.turn()
    expect(chat.sent().system).not.toContain(texts.noBrowse)
  })

  it('let a result turn speak through send_message alone', async () => {
    const chat = await chatWith(['ok'], everything())
    await chat.turn({ forwardedProps: RESULT })
    expect(chat.sent().tools).toContain('send_message')
    // In the full prompt above, the completion instructions stand between these two pieces. That
    // they touch here shows that a result turn goes without them.
    expect(chat.sent().system).toContain(desktopTexts.instructions + texts.search)
  })

  // Has the role of a user message, but its kind says that the system wrote it.
  const notice = { ...user('A result'), metadata: { kind: 'system' } } as const
  // Each row changes one thing about twenty pieces of work: fields of the first task, or who
  // speaks. The last column says whether the agent may still hand work on.
  it.each([
    ['not once it has handed on twenty things', {}, notice, false],
    ['after fewer, beside those that a routine has started', { routineId: 'daily' }, notice, true],
    ['when one of them is a day old', { createdAt: '2026-01-01T00:00:00.000Z' }, notice, true],
    ['when one of them was ordered by the user', { createdAt: ago(40) }, notice, true],
    ['when the user speaks now', {}, user('Go on'), true],
  ])('let an agent hand work on %s', async (_, one, message, mayHandOn) => {
    const work = { agentId: 'a2', message: 'Sum it up' }
    const chat = await chatWith([{ toolCalls: [{ name: 'send_to_agent', args: work }] }, 'ok'], everything())
    // A turn of the user that lasted from 50 to 30 minutes ago. The task created 40 minutes ago
    // falls into it and so counts as ordered by the user, while the others came after its end.
    const turn = { id: 'r0', threadId: THREAD, trigger: 'user', startedAt: ago(50), endedAt: ago(30) }
    await chat.store.put(OWNER, 'thread-turns', turn)
    // Ten rounds with one classmate run and one task each make twenty. A row that changes the
    // first task leaves nineteen that count, one below the limit.
    for (let at = 0; at < 10; at++) {
      await chat.store.put(OWNER, 'classmate-runs', { id: `${at}`, parentThreadId: THREAD, startedAt: ago(at) })
      const task = { id: `${at}`, originThreadId: THREAD, createdAt: ago(at) }
      await chat.store.put(OWNER, 'tasks', at === 0 ? { ...task, ...one } : task)
    }
    const { results } = await chat.turn({ messages: [message], forwardedProps: message === notice ? RESULT : {} })
    // A missing result gives undefined, which is neither true nor false, so a tool that never ran
    // fails every row.
    expect(results[0]?.includes(zhCN.chatTools.askBeforeMore)).toBe(!mayHandOn)
  })
})

describe("the turn's context", () => {
  it("follows the user's words, with the tasks of this agent and thread that the user has stopped", async () => {
    const chat = await chatWith(['ok'], everything())
    // Only the first qualifies. The others are still running, belong to another thread or belong
    // to another agent; the one put below belongs to another owner.
    const tasks = [
      { id: 'mine', status: 'paused' },
      { id: 'running', status: 'running' },
      { id: 'elsewhere', status: 'cancelled', originThreadId: 't2' },
      { id: 'theirs', status: 'cancelled', agentId: 'a2' },
    ]
    // The task is spread last so that its own thread replaces the default one. Without an agentId
    // a task counts for the agent that answers here.
    for (const task of tasks) await chat.store.put(OWNER, 'tasks', { title: 'T', originThreadId: THREAD, ...task })
    await chat.store.put('bob', 'tasks', { id: 'foreign', title: 'T', originThreadId: THREAD, status: 'paused' })
    await chat.turn({ context: [{ description: 'Open page', value: '<inbox>' }] })

    const { system, history } = chat.sent()
    const context = texts.turnContext('<now>', '<list_memories>\n\n<list_routines>', 'Open page:\n<inbox>', '<roster>')
    const stopped = zhCN.tasks.controlledContext('[{"id":"mine","title":"T","status":"paused"}]')
    // The time differs with each run, so the rest of its line is replaced by a marker. The dot
    // stops at the line break and leaves what follows to be compared.
    expect(history.map(({ content }) => String(content).replace(/现在是 .*/, '<now>'))).toEqual([
      `Hello\n\n${context}${stopped}`,
    ])
    // What changes from turn to turn must stay out of the system prompt and stand only beside the
    // user's words.
    expect(system).not.toMatch(/现在是|<inbox>|<roster>|<list_memories>|<list_routines>/)
  })

  it('tells what background work asks the user, who may answer it here', async () => {
    const chat = await chatWith(['ok', 'ok'])
    const asks = { status: 'waiting_input', question: '半场几分钟？' }
    await chat.store.put(OWNER, 'tasks', { id: 'asks', title: '换人表', ...asks })
    // This one waits for a connection card and not for words, so its question isn't told, although
    // its status is the same.
    await chat.store.put(OWNER, 'tasks', { id: 'card', title: '查快递', ...asks, state: { connectionCardId: 'c' } })
    await chat.store.put(OWNER, 'tasks', { id: 'theirs', title: '查快递', ...asks, agentId: 'a2' })
    await chat.turn({ messages: [user('25分钟')] })
    // Only the question without a card and of this agent is left, with the task's title instead of
    // its id.
    const questions = zhCN.tasks.questionsContext('[{"task":"换人表","question":"半场几分钟？"}]')
    expect(chat.sent().history.at(-1)?.content).toContain(questions)
    // The same question is still open, but a turn that brings a result has no answer of the user
    // in it, so it isn't told.
    await chat.turn({ forwardedProps: RESULT })
    expect(chat.sent().history.at(-1)?.content).not.toContain('半场几分钟？')
  })

  it('is a message of its own after a tool result, which gives way to its receipt', async () => {
    const chat = await chatWith(['ok'])
    // Proposed in an earlier run, r0, and denied before this turn starts. The tool message below
    // still says that it waits.
    const { id, hash } = await chat.actions.propose(OWNER, COMMAND, { chat: { threadId: THREAD, runId: 'r0' } })
    await chat.actions.decide(OWNER, id, hash, 'deny')
    const call = { id: 'c1', type: 'function', function: { name: 'run_computer_command', arguments: '{}' } } as const
    const messages: ChatMessage[] = [
      user('Buy it'),
      { id: 'a1', role: 'assistant', toolCalls: [call] },
      { id: 'm1', role: 'tool', toolCallId: 'c1', content: JSON.stringify({ actionId: id, status: 'waiting' }) },
    ]
    await chat.turn({ messages })
    // The stale "waiting" has become the receipt's "denied". Since a tool result comes last, there
    // are no user's words to append the context to, and it follows as a fourth message.
    expect(chat.sent().history).toMatchObject([
      { content: 'Buy it' },
      { role: 'assistant' },
      { content: expect.stringContaining('"status":"denied"') },
      { role: 'user', content: expect.stringContaining('现在是') },
    ])
  })
})

describe('a failing service', () => {
  it('is done without when it only adds to the turn', async () => {
    const log = captureLog()
    const chat = await chatWith(['ok'], {
      // Only the preparation fails. The messages then go out whole, and the later fold returns
      // undefined, which leaves them as they are.
      classmates: () => ({ ...classmatesWith(), roster: broken }),
      history: { prepare: broken, foldInTurn: async () => undefined },
      families: {
        mcp: { tools: broken, prompt: broken },
        memory: { tools: () => [], prompt: broken },
        desktop: desktopWith(broken),
      },
    })
    // Replaced on the live object after the chat is made, since the receipts are read through this
    // same service during the turn.
    vi.spyOn(chat.actions, 'chatActions').mockImplementation(broken)

    expect(await chat.turn()).toMatchObject({ said: 'ok', failure: undefined })
    // The lost desktop isn't only done without: the model is told of it, with the reason, so it
    // needn't guess why the tools are missing.
    expect(chat.sent().system).toContain('电脑操作暂时不可用：out of order')
    const phases = ['MCP tools', 'MCP instructions', 'memory section', 'classmate roster', 'chat approval receipts']
    // Other lines and another order are allowed. What counts is that each failure is logged under
    // its own phase.
    expect(log.lines().map(({ context }) => context)).toEqual(
      expect.arrayContaining([...phases, 'conversation history'].map((phase) => ({ phase }))),
    )
  })

  // Unlike the additions above, these stop the turn: instructions that are missing or a tool that
  // the registry doesn't know are not passed over.
  it.each<[string, Partial<ToolFamilies>, string]>([
    ['the skills section', { skills: { tools: () => [], prompt: broken } }, 'out of order'],
    ['an unregistered tool', { routines: family('wipe_disk') }, 'Tool "wipe_disk" is not in the tool registry'],
  ])('fails the turn when it is %s', async (_, families, message) => {
    const chat = await chatWith(['ok'], { families })
    expect((await chat.turn()).failure).toMatchObject({ message })
    // The failure comes before the first call, so the model never sees a half-built prompt.
    expect(chat.provider.requests).toEqual([])
  })
})

describe('what a family is given', () => {
  it("files a proposal under this turn and doesn't wait for the decision", async () => {
    const computer: ToolFamilies['computer'] = {
      // The tool awaits confirm and returns its status. If confirm waited for the user's decision,
      // the turn would hang here; it comes back with awaiting_review, and the model can ask in its
      // second answer.
      tools: ({ confirm, scope }) => [tool('run_computer_command', async () => (await confirm(COMMAND, scope)).status)],
      prompt: () => '',
    }
    const chat = await chatWith([calling('run_computer_command'), 'Please confirm.'], { families: { computer } })
    expect((await chat.turn()).results).toEqual([expect.stringContaining('awaiting_review')])
    // The user message and the run are stored with the proposal, which ties a later decision to
    // the turn that asked for it.
    expect(await chat.actions.chatActions(OWNER, THREAD)).toMatchObject([
      { status: 'awaiting_review', agentId: 'default', chat: { threadId: THREAD, userMessageId: 'u1', runId: 'r1' } },
    ])
  })

  it('ends the turn at a card that waits for the user', async () => {
    const extensions: ToolFamilies['extensions'] = {
      tools: ({ onWaiting }) => [tool('install_extension', () => onWaiting({ id: 'card' }))],
    }
    // One scripted answer is enough: after the card the loop must not call the model again, which
    // the count of requests below confirms.
    const chat = await chatWith([calling('install_extension')], { families: { extensions } })
    // Left by an earlier turn that owed the user a result. The context of this turn has to remind
    // the model of it.
    await chat.store.put(OWNER, 'chat-result-owed', { id: THREAD, owed: true })

    expect((await chat.turn()).failure).toBeUndefined()
    expect(chat.provider.requests).toHaveLength(1)
    expect(chat.sent().history.at(-1)?.content).toContain(texts.unreportedResult)
  })

  it("tells the pages of the turn's memories", async () => {
    const memory: ToolFamilies['memory'] = {
      // One call both saves and forgets, to show that the two are published as separate events.
      tools: ({ onSaved, onForgotten }) => [tool('update_memory', () => [onSaved({ id: 'new' }), onForgotten('old')])],
      prompt: () => '',
    }
    const chat = await chatWith([calling('update_memory'), 'Noted.'], { families: { memory } })
    const published: BusEvent[] = []
    // Subscribed before the turn, as the events are published while it runs.
    chat.events.subscribe(OWNER, (event) => published.push(event))
    await chat.turn()
    // A saved memory is told with the thread and message that it came from, a forgotten one with
    // its agent.
    expect(published).toMatchObject([
      { type: 'memory.updated', data: { threadId: THREAD, messageId: 'u1', ids: ['new'] } },
      { type: 'memory.updated', data: { agentId: 'default', ids: ['old'] } },
    ])
  })
})

describe('folding', () => {
  it('is told what a call spends beside the history', async () => {
    const prepare = vi.fn<FoldingHistory['prepare']>(async ({ messages }) => ({ messages, summary: null }))
    const chat = await chatWith(['ok'], { ...everything(), history: { prepare, foldInTurn: async () => undefined } })
    // The page's state is sent with every call too. It is made long here, so that leaving it out
    // of the count would push the share below the lower bound.
    await chat.turn({ state: { notes: '记'.repeat(2000) } })

    const { messages, tools } = chat.provider.requests[0]?.body ?? {}
    // The history is a single short message, so nearly the whole request is fixed cost, and the
    // estimate should come within a tenth of it.
    const share = (prepare.mock.lastCall?.[0].fixedTokens ?? 0) / estimateTokens(JSON.stringify([messages, tools]))
    expect(share).toBeGreaterThan(0.9)
    expect(share).toBeLessThan(1.1)
  })

  it('decides what each call sends, and keeps its state from call to call', async () => {
    const history: ChatOptions['history'] = {
      prepare: async () => ({ messages: [user('Prepared')], summary: null }),
      async foldInTurn(_, messages, state) {
        if (messages.length === 1) return undefined
        return { messages: [user(`Folded after ${state.through}`)], state: { ...state, through: messages.length } }
      },
    }
    const chat = await chatWith([calling('list_dir'), calling('list_dir'), 'ok'], { ...everything(), history })
    await chat.turn()
    // The first call has one message and isn't folded. The second has three, with the tool call
    // and its result, and starts from a state of 0; it stores 3, which the third call finds. The
    // first also shows that the context is added after the preparation, or it would have been lost
    // with the replaced messages.
    expect([0, 1, 2].map((call) => chat.sent(call).history.map(({ content }) => content))).toEqual([
      [expect.stringMatching(/^Prepared\n\n.*\n现在是/)],
      ['Folded after 0'],
      ['Folded after 3'],
    ])
  })
})

it.each([
  ['the user typed', THREAD, user('Run it'), 'Run it'],
  ['a classmate handed over', 'handed', user('Run it'), undefined],
  ['the system wrote', THREAD, { ...user('Run it'), metadata: { kind: 'system' } }, undefined],
] as const)('tools take a message that %s for the own words of the user, or not', async (_, threadId, last, words) => {
  const tools = vi.fn<NonNullable<ToolFamilies['todos']>['tools']>(() => [])
  const chat = await chatWith(['ok'], { classmates: () => classmatesWith('handed'), families: { todos: { tools } } })
  // The earlier message is the user's own, so a search that went back past the last message would
  // wrongly find words in the third row.
  await chat.turn({ threadId, messages: [user('Earlier', 'u0'), last] })
  // The list has one entry, so the family is also asked for its tools just once in the turn.
  expect(tools.mock.calls.map(([turn]) => turn.ownWords)).toEqual([words])
})
