/*
 * Runs whole chat turns against a provider with scripted answers and checks what reached the
 * model, how the turn ended and what it did to its surroundings. `chatWith` takes the answers in
 * order, along with options that replace parts such as tool families, the memory extractor or the
 * profile. `chat.turn` then runs one turn and reports a failure in its result instead of throwing.
 * An empty `provider.requests` shows that a turn ended before any model was asked. Memories are
 * formed after the turn without being awaited, so tests about them call `settled` before they
 * look.
 */
import { encodeZovAction, type ZovPanel, zovActionPrefix } from '@assistant/domain/zov'
import { describe, expect, it, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type ChatOptions, chatWith, classmatesWith, OWNER, THREAD, user } from '../../../../test/conversation.ts'
import { captureLog } from '../../../../test/log.ts'
import { PICTURE, tool } from '../../../../test/model-turn.ts'
import { Hold } from '../../../../test/provider.ts'
import { type ChatMessage, messageKind } from '../../messages/types.ts'
import type { MemoryExtractor } from './memories.ts'
import type { Desktop, DesktopLease, ToolFamilies } from './tools/families.ts'

type Chat = Awaited<ReturnType<typeof chatWith>>

/**
 * Placed last in a history, it makes the turn one that has already been answered in part, not one
 * that starts from new words.
 */
const reply: ChatMessage = { id: 'a1', role: 'assistant', content: 'Earlier answer' }
/**
 * Built like a message of the user but marked as the system's, so a turn can tell it from the
 * user's own words.
 */
const notice = messageKind(user('A task has finished', 'n1'), 'system')
const extractor = () => ({ afterTurn: vi.fn<MemoryExtractor['afterTurn']>(async () => []) })
/**
 * Lets the promise callbacks that are already queued run first. Without it, an expectation that
 * something was not called could pass merely because it was checked too early.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve))

describe('the model of a turn', () => {
  async function withProfiles(overrides: object) {
    const chat = await chatWith(() => 'ok', { profile: { modelRoleOverrides: overrides } })
    const profile = (id: string, vision: boolean) => chat.provider.model({ id, model: id, vision }).profile
    // Names a key that the tests expect not to be set, so any turn that picks this profile fails.
    const broken = { ...profile('broken', true), apiKeyRef: 'env:MISSING_API_KEY' }
    await chat.models.save(OWNER, {
      profiles: [
        profile('main', true),
        profile('eyes', true),
        profile('seeing', true),
        profile('blind', false),
        broken,
      ],
      roles: { chat: 'main', task: 'main', summary: 'main', vision: 'eyes' },
    })
    return chat
  }
  // The picture is in an earlier message and the last one is only words: what counts is the whole
  // history, not just the newest message.
  const afterPicture = { messages: [user([PICTURE]), reply, user('And now?', 'u2')] }

  // The chat model handles pictures itself only if the profile chose it and it has vision:
  // "seeing" does, "blind" gives way to "eyes". With no override pictures go to "eyes", although
  // "main" could see them. An override for vision wins even over a chat model that sees, and an id
  // without a profile falls back to "main".
  it.each([
    [{}, 'main', 'eyes'],
    [{ chat: 'seeing' }, 'seeing', 'seeing'],
    [{ chat: 'blind' }, 'blind', 'eyes'],
    [{ chat: 'deleted' }, 'main', 'eyes'],
    [{ chat: 'seeing', vision: 'main' }, 'seeing', 'main'],
  ])('with the overrides %j is %s, and %s once a picture was sent', async (overrides, forWords, forPictures) => {
    const chat = await withProfiles(overrides)
    await chat.turn()
    await chat.turn(afterPicture)
    expect([chat.sent(0).model, chat.sent(1).model]).toEqual([forWords, forPictures])
  })

  it('stays the same for telling a result, whatever pictures were sent before', async () => {
    // Picking the vision model would fail this turn, so success with "main" shows that the picture
    // was disregarded.
    const chat = await withProfiles({ vision: 'broken' })
    await chat.turn({ ...afterPicture, forwardedProps: { trigger: 'result', taskIds: ['t'] } })
    expect(chat.sent(0).model).toBe('main')
  })

  // Both overrides lead to the broken profile once there is a picture, as "broken" has vision. The
  // turn still resolves and carries the failure, so the caller has no exception to handle.
  it.each([{ chat: 'broken' }, { vision: 'broken' }])('fails the run, and only the run, for %j', async (overrides) => {
    const chat = await withProfiles(overrides)
    const { failure } = await chat.turn(afterPicture)
    expect(failure).toMatchObject({ message: zhCN.models.missingKey('broken', 'env:MISSING_API_KEY') })
    expect(chat.provider.requests).toEqual([])
  })
})

describe('choice panels', () => {
  // Puts up a panel in the name of an earlier run, `r0`, so that the turn under test finds it
  // already standing. Each option's id equals its label, which is why "Train" serves as both.
  async function showPanel({ choices }: Chat): Promise<ZovPanel> {
    const options = ['Train', 'Plane'].map((label) => ({ id: label, label, details: [], sources: [] }))
    const request = { message: 'How?', context: 'A trip', title: 'How?', control: 'clarification', options } as const
    const turn = { owner: OWNER, threadId: THREAD, runId: 'r0' }
    const { panel } = await choices.createPanel(turn, request, new AbortController().signal)
    if (!panel) throw new Error('No panel')
    return panel
  }
  // Takes id and version from the panel it is given, so passing an older or altered panel yields a
  // click that no longer fits the current one.
  const click = ({ id, candidateSetVersion }: ZovPanel) =>
    user(encodeZovAction({ panelId: id, threadId: THREAD, candidateSetVersion, optionId: 'Train' }))

  it('tells the model of a click in words, counts its usage apart, keeps the panel and forms no memories', async () => {
    const memoryExtractor = extractor()
    const chat = await chatWith(['Booked'], { memoryExtractor })
    const panel = await showPanel(chat)
    const messages = [click(panel)]

    expect(await chat.turn({ messages })).toMatchObject({ said: 'Booked', failure: undefined })
    await settled()
    // The encoded click must not reach the model as such. It gets a sentence instead, along with
    // the instruction to keep to the conversation's language, as the English sentence might
    // otherwise change it.
    expect(chat.sent().history[0]?.content).toMatch(/^I choose “Train”.*仍用对话原来的语言回答/s)
    // The rewording is for the model alone: the messages handed in still hold the encoded click.
    expect(messages).toEqual([click(panel)])
    expect(await chat.choices.headSnapshot(OWNER, THREAD)).toMatchObject({ selectedId: 'Train' })
    // The usage is booked under the run's id with a suffix, and there is no row for plain `r1`.
    expect((await chat.store.query('select id from run_usage')).rows).toEqual([{ id: 'r1:choices' }])
    expect(memoryExtractor.afterTurn).not.toHaveBeenCalled()
  })

  it("doesn't let tools take the clicked label, which a model wrote, for the user's own words", async () => {
    const tools = vi.fn<ToolFamilies['todos']['tools']>(() => [])
    const chat = await chatWith(['Booked'], { families: { todos: { tools } } })
    await chat.turn({ messages: [click(await showPanel(chat))] })
    // A click is sent as a user message, but its label came from a model. `ownWords` therefore
    // stays undefined, and a tool can't take the label for something the user said.
    expect(tools.mock.calls.map(([turn]) => turn.ownWords)).toEqual([undefined])
  })

  // The cases fail at different stages: no panels at all, text that can't be parsed, JSON without
  // the needed fields, and a well-formed click on an unknown panel. The pattern in the third asks
  // for a sentence that doesn't open with a bracket, as a raw list of validation issues would.
  it.each<[string, ChatOptions, (panel: ZovPanel) => ChatMessage, unknown]>([
    ['panels are off', { choices: undefined }, click, zhCN.tasks.choicesUnavailable],
    ['it is no JSON', {}, () => user(`${zovActionPrefix}{`), zhCN.tasks.choiceUnreadable],
    ['it is no choice', {}, () => user(`${zovActionPrefix}{}`), expect.stringMatching(/^[^[].*；/)],
    ['its panel is unknown', {}, (panel) => click({ ...panel, id: 'other' }), zhCN.server.choiceOutdated],
  ])('refuses a click when %s, and asks no model', async (_, options, message, reason) => {
    const chat = await chatWith([], options)
    const { failure } = await chat.turn({ messages: [message(await showPanel(chat))] })
    expect(failure).toMatchObject({ message: reason })
    expect(chat.provider.requests).toEqual([])
  })

  it('goes on with the work of a click although that work has shown a newer panel', async () => {
    const chat = await chatWith(['Going on'])
    const first = await showPanel(chat)
    // Replaces the first panel, which makes a click on it outdated.
    await showPanel(chat)
    // An error message after the click is no work done, so the click is judged afresh and refused.
    // With a real reply in its place, below, the click was already accepted, and the turn may go
    // on.
    const refused = await chat.turn({ messages: [click(first), messageKind(reply, 'error')] })
    expect(refused.failure).toMatchObject({ message: zhCN.server.choicesReplaced })
    expect(await chat.turn({ messages: [click(first), reply] })).toMatchObject({ said: 'Going on', failure: undefined })
  })

  // The last message decides: new words of the user make the open question moot, while a notice or
  // a reply leaves it open to be clicked.
  it.each([
    ["the user's words retire", [user('Something else')], false],
    ['a background result leaves', [user('Hello'), reply, notice], true],
    ['a continued turn leaves', [user('Hello'), reply], true],
  ])('%s an unclicked panel', async (_, messages, standing) => {
    const chat = await chatWith(['ok'])
    await showPanel(chat)
    await chat.turn({ messages })
    expect((await chat.choices.headSnapshot(OWNER, THREAD)) !== undefined).toBe(standing)
  })

  it("doesn't run a turn whose panel can't be retired", async () => {
    const chat = await chatWith(['ok'])
    // The turn has to read the current panel before it can retire it. When that fails, it stops
    // before asking a model, so no answer appears beside a panel that should be gone.
    vi.spyOn(chat.choices, 'headSnapshot').mockRejectedValue(new Error('database gone'))
    expect((await chat.turn()).failure).toMatchObject({ message: zhCN.tasks.choicesUpdateFailed })
    expect(chat.provider.requests).toEqual([])
  })
})

describe('memories', () => {
  it('are formed from all that was said, without credentials, and the turn neither waits nor fails', async () => {
    const log = captureLog()
    // Still unresolved when the turn ends, which shows that the turn doesn't wait for it.
    const extraction = Promise.withResolvers()
    const afterTurn = vi.fn(() => extraction.promise)
    const connections = {
      tools: () => [tool('list_tools')],
      redact: (_: string, text: string) => text.replace('hunter2', '*'),
    }
    // The text before the tool call and the text after it are joined, and the secret is replaced
    // in both roles: "Trying hunter2. " and "Done." become "Trying *. Done.". The `summary`
    // override "cheap" arrives as `summaryProfile`.
    const chat = await chatWith([{ text: 'Trying hunter2. ', toolCalls: [{ name: 'list_tools' }] }, 'Done.'], {
      memoryExtractor: { afterTurn },
      families: { connections },
      profile: { id: 'a7', name: '小林', modelRoleOverrides: { summary: 'cheap' } },
    })

    const said = { ...user('My key is hunter2'), metadata: { at: '2026-12-21T15:59:00Z' } }
    expect((await chat.turn({ messages: [said] })).failure).toBeUndefined()
    await settled()
    expect(afterTurn).toHaveBeenCalledExactlyOnceWith(OWNER, {
      ...{ agentId: 'a7', agentName: '小林', summaryProfile: 'cheap', threadId: THREAD, runId: 'r1' },
      ...{ userMessageId: 'u1', user: 'My key is *', assistant: 'Trying *. Done.', saidAt: new Date(said.metadata.at) },
    })
    // Fails only after the turn has succeeded, so all that is left of the error is one line in the
    // log.
    extraction.reject(new Error('no model'))
    await settled()
    expect(log.lines()).toMatchObject([{ context: { phase: 'form memories' } }])
  })

  it('are chosen for, and formed from, the words that came with a photo', async () => {
    const memoryExtractor = extractor()
    const prompt = vi.fn<ToolFamilies['memory']['prompt']>(() => '')
    const chat = await chatWith(['ok'], { memoryExtractor, families: { memory: { tools: () => [], prompt } } })
    const photo = { type: 'image', source: { type: 'data', value: 'AAAA', mimeType: 'image/png' } } as const
    const content = [{ type: 'text', text: 'Dad has a rash' } as const, photo]
    // The content is a list of parts here, not a string. The words have to be picked out of it,
    // both for choosing memories and for forming them.
    await chat.turn({ messages: [{ ...user(''), content }] })
    await settled()
    expect(prompt.mock.calls).toMatchObject([[{ userText: 'Dad has a rash' }]])
    expect(memoryExtractor.afterTurn.mock.calls).toMatchObject([[OWNER, { user: 'Dad has a rash' }]])
  })

  // The history ends with a tool's result, so the answer to the user's words is still to come and
  // this turn completes it. A history that ends with a finished reply, as in the table further
  // down, forms nothing.
  it('are formed once a turn that was cut off after a step has gone on to its end', async () => {
    const memoryExtractor = extractor()
    const chat = await chatWith(['Booked'], { memoryExtractor })
    const call = { id: 'c1', type: 'function', function: { name: 'list_dir', arguments: '{}' } } as const
    const step: ChatMessage = { id: 'a1', role: 'assistant', content: 'Looking', toolCalls: [call] }
    const result: ChatMessage = { id: 't1', role: 'tool', toolCallId: 'c1', content: 'found' }
    await chat.turn({ messages: [user('I am allergic to nuts'), step, result] })
    await settled()
    expect(memoryExtractor.afterTurn.mock.calls).toMatchObject([[OWNER, { user: 'I am allergic to nuts' }]])
  })

  it('are not formed from a request to forget one', async () => {
    const memoryExtractor = extractor()
    const memory: ToolFamilies['memory'] = {
      // Calling `onForgotten` while the tool runs is what holds back the extractor. Otherwise the
      // request, which may repeat the very thing to be forgotten, would be passed on to it.
      tools: ({ onForgotten }) => [tool('forget_memory', () => onForgotten('old'))],
      prompt: () => '',
    }
    const chat = await chatWith([{ toolCalls: [{ name: 'forget_memory' }] }, '忘掉了。'], {
      memoryExtractor,
      families: { memory },
    })
    await chat.turn()
    await settled()
    expect(memoryExtractor.afterTurn).not.toHaveBeenCalled()
  })

  const pageTool = { name: 'open_workspace', description: 'Opens it' }
  // Each row lacks something: words of the user in the first three, an answer in words in the
  // fourth, and a proper end in the last, whose stream breaks off after "Half".
  it.each([
    ["a classmate's hand-off", 'ok', { threadId: 'handed' }],
    ['a notice of the system', 'ok', { messages: [notice] }],
    ['a continued turn', 'ok', { messages: [user('Hello'), reply] }],
    ['a turn without words', { toolCalls: [{ name: 'open_workspace' }] }, { tools: [pageTool] }],
    ['a failed turn', { text: 'Half', breakOff: 'end' } as const, {}],
  ])('are not formed from %s', async (_, answer, input) => {
    const memoryExtractor = extractor()
    const chat = await chatWith([answer], { memoryExtractor, classmates: () => classmatesWith('handed') })
    await chat.turn(input)
    await settled()
    // Shows that the turn did reach the model. Without this, a turn that failed early would also
    // satisfy the next expectation.
    expect(chat.provider.requests).toHaveLength(1)
    expect(memoryExtractor.afterTurn).not.toHaveBeenCalled()
  })
})

describe('the end of a turn', () => {
  // A desktop whose lease can be watched. The `tools` callback runs while the turn is being set
  // up, which gives a test a hook into that moment.
  function leasing(tools: DesktopLease['tools'] = () => []) {
    const release = vi.fn<DesktopLease['release']>(async () => {})
    return { release, lease: vi.fn<Desktop['lease']>(() => ({ tools, release })) }
  }

  it.each([
    ['ok', 'complete'],
    [{ error: { status: 400 } }, 'cancelled'],
  ])('after %j gives the desktop back as %s', async (answer, reason) => {
    const desktop = leasing()
    const chat = await chatWith([answer], { families: { desktop } })
    await chat.turn({ forwardedProps: { approvalIds: ['p1'] } })
    const target = { threadId: THREAD, agentId: 'default' }
    // The lease is held in the name of the run, "chat:r1", and the approvals sent with the request
    // are passed on to it.
    expect(desktop.lease).toHaveBeenCalledExactlyOnceWith('default', 'chat:r1', target, ['p1'])
    expect(desktop.release).toHaveBeenCalledExactlyOnceWith(reason)
  })

  it('by a stop gives it back at once and hangs up on the provider', async () => {
    const [desktop, hold, stop] = [leasing(), new Hold(), new AbortController()]
    const chat = await chatWith([{ text: ['Hel', hold, 'lo'] }], { families: { desktop } })
    const running = chat.turn({}, stop.signal)
    // Waits until the provider has sent "Hel" and is holding back "lo", so the stop falls in the
    // middle of the answer.
    await hold.reached
    stop.abort()
    // Nothing is awaited since the stop, so the release has to happen within `abort` itself. The
    // check after the turn's end then makes sure that the regular clean-up doesn't release a
    // second time.
    expect(desktop.release).toHaveBeenCalledExactlyOnceWith('cancelled')
    await Promise.all([running, chat.provider.requests[0]?.closed])
    expect(desktop.release).toHaveBeenCalledOnce()
  })

  it("by a stop doesn't wait for a tool that goes on, whose late result is dropped", async () => {
    const [hold, stop] = [new Hold(), new AbortController()]
    const computer = { tools: () => [tool('list_dir', () => hold.wait())], prompt: () => '' }
    const chat = await chatWith([{ toolCalls: [{ name: 'list_dir' }] }, 'ok'], { families: { computer } })
    const running = chat.turn({}, stop.signal)
    await hold.reached
    stop.abort()
    // The tool is still held here, so this line would hang if the turn waited for it.
    const { events } = await running
    hold.release()
    await settled()
    // The tool has finished by now, yet no event follows its start, and the second scripted answer
    // is never asked for.
    expect(events.at(-1)).toMatchObject({ name: 'tool-started' })
    expect(chat.provider.requests).toHaveLength(1)
  })

  it('by a stop during the set-up asks no model', async () => {
    const stop = new AbortController()
    // Stops the turn while its tools are being collected: the lease is already taken, but no
    // request has been made. It must be given back all the same.
    const desktop = leasing(() => {
      stop.abort()
      return []
    })
    const chat = await chatWith(['ok'], { families: { desktop } })
    expect((await chat.turn({}, stop.signal)).events).toEqual([])
    expect(chat.provider.requests).toEqual([])
    expect(desktop.release).toHaveBeenCalledExactlyOnceWith('cancelled')
  })
})
