/** The started server acts on time, and speaks up by itself. */
import { expect, test } from 'vitest'
import type { AgentProfile } from '#chat/agents/profile.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { Hold } from '../provider.ts'
import { daysWithAModel, PATIENTLY } from './days.ts'
import { calling, eventually, SCENARIO, shownIn, type User } from './user.ts'

const finishing = (summary: string) => calling('finish_task', { summary })
const sending = (message: string) => calling('send_message', { message })

const mainThread = async (user: User) => (await user.call<{ threadId: string }>('GET', '/main-thread')).threadId
/**
 * Counts log lines, as the pattern can't cross a line break. The log runs on over restarts: the
 * first test expects 2 on its third server, one of them from the second.
 */
const notified = (user: User) => user.log.match(/"host notification".*"deliver"/g)?.length ?? 0

test('a reminder comes once after a downtime, and a webhook call with its key starts a run', SCENARIO, async () => {
  const { says, asked, startAt } = await daysWithAModel()
  let user = await startAt('06-10T22:30')
  const page = user.page('t')
  // Two answers for one turn: the call, then the closing words. Ten minutes from 22:30 gives the
  // 22:40 expected below.
  says.chat.push(calling('create_routine', { name: '喝水', prompt: '提醒我喝水', inMinutes: 10 }), '好。')
  await page.say('十分钟后提醒我喝水')
  expect(page.resultOf('create_routine')).toMatchObject({ once: true, nextRun: '2030年6月10日星期一 22:40' })
  // Stopped before 22:40, so the reminder falls due while no server runs.
  await user.stopServer()

  says.task.push(finishing('该喝水了'))
  // Two days late, the overdue reminder is still told, and a single time.
  user = await startAt('06-12T23:00')
  await eventually(() => expect(notified(user)).toBe(1))
  await user.stopServer()

  user = await startAt('06-13T23:00')
  // A routine that runs once is gone after its run, so the start a day later has nothing to
  // repeat.
  expect(await user.call('GET', '/agent/routines')).toEqual({ routines: [] })
  const input = { name: '告警', prompt: '看看告警', webhook: true }
  const { id } = await user.call<{ id: string }>('POST', '/agent/routines', input)
  const path = `/agent/routines/${id}`
  const first = await user.call<{ url: string; key: string }>('GET', `${path}/webhook`)
  // A new key replaces the first at once, and only the new one is used for the calls that should
  // work.
  const { url, key } = await user.call<typeof first>('POST', `${path}/webhook/regenerate`)
  // Calls the address directly, without the user's session: the key in the header is all that lets
  // it in.
  const hook = async (presented: string) => {
    const request = {
      method: 'POST',
      headers: { Authorization: `Bearer ${presented}` },
      body: '{"context":"磁盘满了"}',
    }
    return (await fetch(url, request)).status
  }
  await user.call('POST', `${path}/control`, { action: 'disable' })
  // The replaced key is unknown, hence 401. The new one is accepted but its routine is switched
  // off, hence 409.
  expect([await hook(first.key), await hook(key)]).toEqual([401, 409])
  await user.call('POST', `${path}/control`, { action: 'enable' })
  says.task.push(finishing('磁盘该清理了'))
  says.result.push(sending('磁盘满了，要清理'))
  expect(await hook(key)).toBe(200)
  await eventually(() => expect(notified(user)).toBe(2))
  // Exactly two runs: the reminder wasn't repeated by the third start, and the calls answered 401
  // and 409 started none.
  expect(asked.task.map(shownIn)).toEqual([expect.stringContaining('提醒我喝水'), expect.stringContaining('磁盘满了')])
  // The reminder's summary is told as it stands, while the webhook's result is told in the words
  // that the woken model sends.
  expect(await user.words(await mainThread(user))).toEqual(['该喝水了', '磁盘满了，要清理'])
  expect(await user.call('GET', '/agent/routines')).toMatchObject({
    routines: [{ id, recentRuns: [{ status: 'succeeded' }] }],
  })

  says.chat.push(calling('list_routines', {}), '有一个。')
  await user.page('t').say('有哪些定时任务')
  expect(shownIn(asked.chat.at(-1))).toContain(url)
  // Looks through the requests of every kind and the whole log: the model may see the address, but
  // not the key.
  expect(Object.values(asked).flat().map(shownIn).join() + user.log).not.toContain(key)

  for (const [method, route, body, code] of [
    ['POST', '/agent/routines', { ...input, agentId: 'nobody' }, 'OV-AGENT-404'],
    ['POST', '/agent/routines', { ...input, colour: 'red' }, 'OV-ROUTINE-400'],
    ['POST', path, {}, 'OV-ROUTINE-400'],
    ['POST', '/agent/routines/unknown/control', { action: 'run-now' }, 'OV-ROUTINE-404'],
    ['DELETE', '/agent/routines/unknown', undefined, 'OV-ROUTINE-404'],
  ] as const) {
    await expect(user.call(method, route, body)).rejects.toThrow(code)
  }
  await user.call('DELETE', path)
  expect(await hook(key)).toBe(401)
  await user.stopServer()
})

test('results wait until their thread is idle, and are told once across a kill', SCENARIO, async () => {
  const { says, asked, startAt } = await daysWithAModel()
  let user = await startAt('06-10T22:30')
  const events = await user.events()
  // `talking` keeps the user's turn open while the task finishes. `telling` stops the turn that
  // reports the result, after its message was sent.
  const [talking, telling] = [new Hold(), new Hold()]
  says.chat.push(calling('delegate_task', { prompt: '查机票' }), { text: ['在查', talking] })
  says.task.push(finishing('最便宜的是早班'))
  says.result.push(sending('机票查到了：早班最便宜'), { text: ['', telling] })
  const turn = user.page('t').say('帮我查机票')
  // The task is done while the turn still holds the thread, so its result has to wait for the
  // release below.
  await events.sees('task.updated', { status: 'succeeded' })
  talking.release()
  expect(await turn).toBe('finished')
  // Reaching this hold means that `send_message` has been answered and the reporting turn isn't
  // over, the moment at which a kill could lead to a second telling.
  await telling.reached
  // The result comes after the finished reply, so the report began only when the user's turn had
  // ended.
  expect(shownIn(asked.result[0])).toMatch(/在查.*最便宜的是早班/)
  await user.server.kill()

  user = await startAt('06-10T22:40')
  await (await user.events()).sees('proactive.message', { threadId: 't' })
  // The count includes the log from before the kill, so 1 means once over both servers.
  await eventually(() => expect(notified(user)).toBe(1))

  // The next result shows that the queue has had its passes since.
  const { id: agentId } = await user.call<AgentProfile>('POST', '/agents', { name: '小研' })
  // The last two answers are the same, so it makes no difference which request takes which.
  says.chat.push(calling('send_to_agent', { agentId, message: '查酒店' }), '好', '好')
  says.result.push(sending('小研查完了'))
  const before = notified(user)
  await user.page('t').say('请小研查酒店')
  await eventually(() => expect(notified(user)).toBe(before + 1))
  const delivered = (await user.messages('t')).filter(({ metadata }) => metadata?.kind === 'delivery')
  expect(delivered.map(({ content }) => content)).toEqual(['机票查到了：早班最便宜', '小研查完了'])
  // Three parts mean that the title occurs twice, once for each result. A second wake for the
  // first result would add another.
  expect(shownIn(asked.result.at(-1)).split(`${zhCN.proactive.wakeTitle}：`)).toHaveLength(3)
  await user.stopServer()
})

test('the check-in speaks at most once a day, or stays silent', SCENARIO, async () => {
  const { says, asked, startAt } = await daysWithAModel()
  let user = await startAt('06-10T07:00')
  await user.call('POST', '/agent/memories', { text: '用户下周去杭州', agentId: 'default' })
  await user.stopServer()

  // The first maintenance pass that finds the user's agent sets up the check-in.
  user = await startAt('06-10T07:30')
  const control = (action: string) => user.call('POST', '/agent/routines/daily-check-in/control', { action })
  // The routine doesn't exist right after the start, so the call is repeated until it succeeds.
  // 01:00 UTC is 09:00 at UTC+8, which lies between this start at 07:30 and the next at 09:30.
  await expect.poll(() => control('enable'), PATIENTLY).toMatchObject({ nextRunAt: '2030-06-10T01:00:00.000Z' })
  await user.stopServer()

  says.checkIn.push('要我查查去杭州的票吗？')
  says.result.push(sending('下周去杭州，要我查票吗？'))
  user = await startAt('06-10T09:30')
  await eventually(() => expect(notified(user)).toBe(1))
  expect(shownIn(asked.checkIn[0])).toContain('用户下周去杭州')
  // Asks for another run on a day that has had its message. The checks at the end show that it
  // brings no second one.
  await control('run-now')
  await user.stopServer()

  user = await startAt('06-11T09:30')
  // No words are queued for this day. The check-in still counts as succeeded, and the thread and
  // the notifications keep their single entry.
  await (await user.events()).sees('task.updated', { title: zhCN.checkIn.title, status: 'succeeded' })
  expect(asked.checkIn).toHaveLength(2)
  expect(await user.words(await mainThread(user))).toEqual(['下周去杭州，要我查票吗？'])
  expect(await user.call('GET', '/agent/notifications')).toMatchObject([{ title: zhCN.checkIn.title }])
  await user.stopServer()
})
