/*
 * Covers both ends of connecting a service from a chat: the turn that `connectionResume` runs
 * afterwards, and the card with which `connectionCardDelivery` asks for the connection. Each test
 * starts from a thread 't' with one finished exchange. `inputs()` shows what the agent was given,
 * `announced` what was announced to pages, and the thread's messages what was stored.
 */
import { describe, expect, test, vi } from 'vitest'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { captureLog } from '../../../test/log.ts'
import { serverTurns } from '../../../test/server-turns.ts'
import { saying, scripted, text } from '../../../test/threads.ts'
import { CONVERSATION_SETTINGS, mainThread } from '../agents/main-thread.ts'
import { defaultAgentProfile } from '../agents/profile.ts'
import { connectionCardDelivery, connectionResume } from './connection-turns.ts'

/**
 * The first exchange is needed because `connectionResume` makes no thread of its own: one that is
 * missing fails with a 404.
 */
async function chat() {
  const s = await serverTurns()
  await s.start('hi', saying('你好')).done
  return s
}

describe('the turn after a connection', () => {
  const card = { id: 'card', owner, agentId: 'default', threadId: 't', services: ['notion'], reason: '读笔记' }

  test('tells the agent what was connected, and the pages of its answer', async () => {
    const s = await chat()
    const onStarted = vi.fn()
    s.answer.mockImplementationOnce(scripted(text('连上了', 'm')).run)
    await connectionResume(s.services)(card, onStarted)
    expect(onStarted).toHaveBeenCalledOnce()
    // Compared as an exact string, so it also shows that no `connectionError` key appears when
    // nothing is left to be done.
    const value = '{"services":["notion"],"originalReason":"读笔记","connectionCardId":"card"}'
    expect(s.inputs()).toMatchObject([{ forwardedProps: { trigger: 'resume' }, context: [{ value }] }])
    expect(s.announced).toMatchObject([{ threadId: 't', messageId: 'm', taskIds: [] }])
    expect(s.services.notifier.notify).not.toHaveBeenCalled()
  })

  test('does not take an installed service for a connected one', async () => {
    const s = await chat()
    // An answer here changes two things: the description says installed but not connected, and the
    // error is merged into the value.
    s.services.extensions.unconnected.mockResolvedValueOnce({ connectionError: '密钥不对' })
    await connectionResume(s.services)(card, () => {})
    const [context] = s.inputs()[0]?.context ?? []
    expect(context?.description).toMatch(/^用户确认了安装，已经装好，但还没连上/)
    expect(JSON.parse(context?.value ?? '')).toMatchObject({ connectionError: '密钥不对' })
  })

  test('runs no agent when it is refused or has nowhere to run', async () => {
    captureLog()
    const s = await chat()
    const resume = connectionResume(s.services)
    // A refusal by `onStarted` and a missing thread reach the caller as errors. A card without a
    // thread, or whose agent is gone, ends quietly.
    await expect(resume(card, () => Promise.reject(new Error('cancelled')))).rejects.toThrow('cancelled')
    await expect(resume({ ...card, threadId: 'deleted' }, () => {})).rejects.toMatchObject({ status: 404 })
    await resume({ ...card, threadId: undefined }, () => {})
    await resume({ ...card, agentId: 'gone' }, () => {})
    expect([s.inputs(), s.announced, s.threads.findThread('deleted')]).toEqual([[], [], undefined])
  })
})

describe('a connection card', () => {
  const task = { id: 'a', title: '整理笔记', originThreadId: 't' }

  async function delivery() {
    const s = await chat()
    // Makes 't' the main thread, which is where a card goes when its task names no
    // `originThreadId`.
    await s.store.put(owner, CONVERSATION_SETTINGS, { id: 'main', threadId: 't', existing: false })
    // Tests change this object to alter the card. Each lookup answers a copy, so a posted message
    // keeps the state it was posted with.
    const card = { state: 'waiting' }
    const deliver = connectionCardDelivery({
      ...s.services,
      mainThread: (user, agentId) => mainThread(s, user, agentId),
      connections: { card: async () => ({ ...card }) },
      extensions: { getCandidate: async (_, id) => ({ id }) },
    })
    const posted = async () => (await s.threads.messages(owner, 't')).filter(({ metadata }) => metadata?.connectionCard)
    return { ...s, card, deliver, posted }
  }

  test('is posted once for each phase', async () => {
    const s = await delivery()
    // The two simultaneous calls share one delivery through the `underWay` map. The third comes
    // after that entry is gone and is stopped by the message already in the thread.
    await Promise.all([s.deliver(owner, task, { id: 'card' }), s.deliver(owner, task, { id: 'card' })])
    await s.deliver(owner, task, { id: 'card' })
    // Without an `originThreadId` this goes through the main thread. The installation id 'x' is a
    // string, so its candidate is looked up and attached to the message.
    const installing = { id: 'a', title: '整理笔记', state: { connectionInstallationId: 'x' } }
    await s.deliver(owner, installing, { id: 'card', phase: 'second' })

    const posted = await s.posted()
    const metadata = { kind: 'progress', taskId: 'a', connectionCardId: 'card', connectionCard: { state: 'waiting' } }
    expect(posted).toMatchObject([
      { content: '整理笔记需要连接服务后继续。', metadata: { ...metadata, connectionCardPhase: 'legacy' } },
      { metadata: { ...metadata, connectionCardPhase: 'second', connectionInstallation: { id: 'x' } } },
    ])
    expect(s.announced).toMatchObject(posted.map(({ id }) => ({ threadId: 't', messageId: id, taskIds: [] })))
  })

  test("is not posted into a thread that is missing, another agent's or archived", async () => {
    const s = await delivery()
    // The other agent has to exist; otherwise delivery would end at the lookup of the agent and
    // never compare it with the thread's.
    s.profiles.set('other', { ...defaultAgentProfile(), id: 'other' })
    await s.deliver(owner, { ...task, originThreadId: 'none' }, { id: 'card' })
    await s.deliver(owner, { ...task, agentId: 'other' }, { id: 'card' })
    await s.threads.updateThread(owner, 't', { archived: true })
    await s.deliver(owner, task, { id: 'card' })
    expect([await s.posted(), s.announced]).toEqual([[], []])
  })

  test('makes no main thread for an agent that is gone', async () => {
    const s = await delivery()
    // Names no thread, so without the earlier check of the agent the delivery would ask for a main
    // thread and thereby make one.
    await s.deliver(owner, { id: 'a', title: '整理笔记', agentId: 'gone' }, { id: 'card' })
    expect(s.threads.listOwnerThreads(owner, { agentId: 'gone' }).threads).toEqual([])
  })

  test('is not posted when it was cancelled while the thread was replying', async () => {
    const s = await delivery()
    const end = Promise.withResolvers<void>()
    const reply = scripted([], () => end.promise)
    s.start('more', reply)
    const delivered = s.deliver(owner, task, { id: 'card' })
    await reply.spoke
    // Delivery reads the card only after the thread is released, so a cancellation during the
    // reply still counts. Read any earlier, the state would be 'waiting' and the card would be
    // posted.
    s.card.state = 'cancelled'
    end.resolve()
    await delivered
    expect(await s.posted()).toEqual([])
  })
})
