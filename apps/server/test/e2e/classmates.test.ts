/** Two agents on the started server, each with a model of its own. */
import { expect, test } from 'vitest'
import { z } from 'zod'
import type { AgentProfile } from '#chat/agents/profile.ts'
import { type Answer, Hold } from '../provider.ts'
import { calling, model, newInstallation, SCENARIO, shownIn, startAndSignIn } from './user.ts'

// Both scripts are live arrays, so an answer must be queued before the turn that asks for it. The
// receiver's requests count up through the whole test: 0 is the weather answer that gets
// interrupted, 1 and 2 are the steered one with its tool call, 3 is the stopped flight search, 4
// the hotel search that the kill cuts off, and 5 its second try.
test('work is handed on and steered to its end, is stopped, and outlives a kill', SCENARIO, async () => {
  const senderSays: (Answer | string)[] = []
  const receiverSays: (Answer | string)[] = []
  const [sender, receiver] = await Promise.all([model(senderSays), model(receiverSays)])
  // Two answers for one turn: the tool call, then the closing words once the tool's result is
  // back.
  const willTell = (message: string) => senderSays.push(calling('send_message', { message }), '说完了。')
  const options = await newInstallation(sender.env)
  const user = await startAndSignIn(options)
  await user.call('PUT', '/models', {
    profiles: [sender.model().profile, receiver.model({ id: 'second' }).profile],
    roles: { chat: 'default', task: 'default', summary: 'default' },
  })
  // The override sends this agent's chat to the second profile, so its requests land in
  // `receiver`.
  const profile = { name: '小研', persona: '只说有出处的话', modelRoleOverrides: { chat: 'second' } }
  const { id: agentId } = await user.call<AgentProfile>('POST', '/agents', profile)
  const events = await user.events()
  const page = user.page('t')

  // With a `runId` the message steers that hand-off; without one it begins a new one.
  async function send(message: string, runId?: string) {
    senderSays.push(
      { text: '我找小研。', ...calling('send_to_agent', { agentId, message, runId }) },
      '已经告诉小研了。',
    )
    expect(await page.say(`请小研${message}`)).toBe('finished')
    return page.resultOf('send_to_agent')
  }
  /** Answers the hand-off's id once the receiver is in mid-answer. */
  async function handOn(message: string) {
    const working = new Hold()
    receiverSays.push({ text: ['在查', working] })
    const { runId } = z.object({ runId: z.string() }).parse(await send(message))
    // Without this wait, the steering, stop or kill that follows could come before the receiver
    // has begun to answer.
    await working.reached
    return runId
  }

  // Steered: the receiver is interrupted, hears the new words, and finishes.
  const steered = await handOn('查天气')
  expect(shownIn(receiver.requests[0])).toMatch(/只说有出处的话.*查天气/)
  const todos = [{ content: '看杭州的预报', status: 'completed' }]
  receiverSays.push({ text: '记一下。', ...calling('todo_write', { todos }) }, '杭州明天晴。')
  expect(await send('只看杭州', steered)).toMatchObject({ passed: true, to: '小研' })
  willTell('小研说杭州明天晴。')
  await events.sees('classmate.updated', { runId: steered, status: 'done' })
  await events.sees('proactive.message', { taskIds: [steered] })
  // The hold in this answer is never released, so the request closes because the server gave it
  // up, not because the answer ended.
  await receiver.requests[0]?.closed
  expect(shownIn(receiver.requests[1])).toMatch(/查天气.*只看杭州/)
  expect(await user.messages('t')).toContainEqual(expect.objectContaining({ content: JSON.stringify({ todos }) }))

  // Stopped: for good.
  const stopped = await handOn('查机票')
  await page.stop()
  await events.sees('classmate.updated', { runId: stopped, status: 'stopped' })
  await receiver.requests[3]?.closed
  // Refused, so it adds nothing to the receiver's requests.
  expect(await send('接着查', stopped)).toHaveProperty('error')

  // Pages never hear of the receiver's threads.
  expect(new Set(events.received.map(({ data }) => data.threadId))).toEqual(new Set(['t']))
  expect(await user.call('GET', `/copilotkit/threads?agentId=${agentId}`)).toMatchObject({ threads: [] })

  // Killed: the next start takes up this one, and only this one.
  const cutOff = await handOn('查酒店')
  await user.server.kill()
  // Queued while no server runs, since the resumed hand-off asks for its answer without any
  // message from the user.
  receiverSays.push('订湖边那家。')
  willTell('小研说订湖边那家。')
  const back = await startAndSignIn(options)
  await (await back.events()).sees('proactive.message', { taskIds: [cutOff] })
  expect(shownIn(receiver.requests[5])).toContain('查酒店')
  expect(await back.call('DELETE', `/agents/${agentId}`)).toMatchObject({ removed: true })
  await back.stopServer()
  expect(receiver.requests).toHaveLength(6)
})
