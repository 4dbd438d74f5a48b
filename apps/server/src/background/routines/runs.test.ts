/*
 * Plays routines through from a due time, a mail or a webhook request to the tasks and notices
 * that come of them, on a bench whose model answers from a script. Tests pass a made-up now to
 * fireDue and keepSchedules instead of waiting. Firing leaves a queued task, and worker.tick has
 * to be called for it to be worked on; until it has ended, the routine's next due time is skipped.
 * Tests that need a finished run therefore tick between two firings, and those about skipping
 * don't.
 */
import { CHECK_IN_ROUTINE } from '@assistant/domain/tasks'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { AppError } from '#core/errors.ts'
import { localTimeZone } from '#core/util/time.ts'
import { dateAndTime } from '#i18n/zh-CN/chat.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { asking, type Bench, backgroundBench, finishing, owner } from '../../../test/background.ts'
import { GOALS } from '../goals/types.ts'
import { TASKS, type Task } from '../tasks/types.ts'

const MINUTE = 60_000
/**
 * Counted from the moment of the call, so the same number gives a slightly later time further down
 * in a test.
 */
const inMinutes = (minutes: number) => new Date(Date.now() + minutes * MINUTE)

/** So that no day ends between two runs of a test. */
function goWhereItIsNoon(): void {
  // The signs of these zones are reversed: "Etc/GMT+5" lies five hours west of Greenwich. At 17:00
  // UTC this gives 5 and so 12:00 local time; at 03:00 UTC it gives -9, and "Etc/GMT-9" shows
  // 12:00 as well.
  const hoursWest = new Date().getUTCHours() - 12
  vi.stubEnv('TZ', `Etc/GMT${hoursWest < 0 ? '' : '+'}${hoursWest}`)
  onTestFinished(() => void vi.unstubAllEnvs())
}

/**
 * The input is spread last, so a test can replace the name and the prompt too. The script holds
 * the model's answers in the order in which they are used up.
 */
async function withRoutine(input: object, script: Bench['script'] = []) {
  const bench = await backgroundBench({ script })
  const routine = await bench.routines.create(owner, { name: '简报', prompt: '写简报', ...input })
  return {
    bench,
    routine,
    /** Oldest first. */
    tasks: async () =>
      (await bench.store.list(owner, TASKS)).filter(({ routineId }) => routineId === routine.id).reverse(),
    // The store answers with the newest first, so this is turned round to read like the story of
    // the test.
    runs: async () => (await bench.routines.runs(owner, routine.id)).reverse(),
    wake: () => bench.routineRuns.wakeWebhook(owner, routine.id),
    // Puts the requests straight into the store without waking the routine, so a test decides
    // itself when wake is called.
    async receive(...payloads: string[]) {
      for (const payload of payloads) {
        const { receivedAt } = await bench.routines.addEvent(routine, payload)
        // Requests of one millisecond have no order.
        await vi.waitUntil(() => Date.now() > receivedAt.getTime(), { interval: 1, timeout: 120_000 })
      }
    },
  }
}

describe('on time', () => {
  // Both passes find the same due time at minute 60, and the key of a run lets one task come of
  // it. The run is recorded under the first missed time, though several have gone by.
  test('missed times fire once, also with two servers, and the next run hears of the last', async () => {
    const { bench, routine, tasks, runs } = await withRoutine({ cron: '*/10 * * * *' }, [finishing('晴')])
    await Promise.all([bench.routineRuns.fireDue(inMinutes(60)), bench.routineRuns.fireDue(inMinutes(60))])
    await bench.worker.tick()
    expect(await runs()).toMatchObject([{ scheduledFor: routine.nextRunAt, status: 'succeeded' }])
    expect(bench.heard('routine.fired')).toHaveLength(1)
    expect(await bench.reported()).toEqual(['晴'])

    // No tick between these two: the task of minute 70 is still queued at minute 80, so the third
    // run is recorded as skipped and has no task. Hence three runs, but two tasks.
    await bench.routineRuns.fireDue(inMinutes(70))
    await bench.routineRuns.fireDue(inMinutes(80))
    expect((await runs()).map(({ error }) => error)).toEqual([null, null, '跳过：上次还没做完'])
    expect(await tasks()).toMatchObject([
      { title: '简报', routinePrompt: '写简报' },
      { prompt: expect.stringMatching(/^写简报\n\n这是.*重复规则：\*\/10.*上次运行时间：\d{4}年.*上次结果：晴\n/s) },
    ])
  })

  // The failing advance stops the first pass when the task exists already, and the worker then
  // ends that task. The next pass gets the same task back by its key, and has to read its status
  // from the store, since the outcome won't be published a second time.
  test('a run that is recorded after its task has ended is not left "started"', async () => {
    const { bench, runs, tasks } = await withRoutine({ inMinutes: 5 }, [finishing('喝水')])
    vi.spyOn(bench.routines, 'advance').mockRejectedValueOnce(new Error('killed'))
    await bench.routineRuns.fireDue(inMinutes(6)).catch(() => {})
    await bench.worker.tick()
    await bench.routineRuns.fireDue(inMinutes(7))
    await bench.routineRuns.fireDue(inMinutes(8))
    expect(await tasks()).toHaveLength(1)
    expect(await runs()).toMatchObject([{ status: 'succeeded' }])
  })

  // The message of an AppError is meant for the user and is passed on as it is. Any other error is
  // replaced by a general text, so that nothing internal shows up in the list of runs or in the
  // notice.
  test.each([
    [new AppError(zhCN.tasks.tooMany, 409), zhCN.tasks.tooMany],
    [new Error('relation is broken'), zhCN.routines.startFailed],
  ])('a start that fails with %s is recorded and notified', async (error, body) => {
    const { bench, runs } = await withRoutine({ cron: '*/10 * * * *' })
    vi.spyOn(bench.tasks, 'create').mockRejectedValue(error)
    await bench.routineRuns.fireDue(inMinutes(10))
    expect(await runs()).toMatchObject([{ status: 'failed', error: body }])
    expect(await bench.notified()).toMatchObject([{ title: '定时任务「简报」没能开始', body }])
    expect(bench.heard('routine.fired')).toMatchObject([{ taskId: null }])
  })

  // Unlike a repeated routine, this one has no later time to make up for a failure, so it stays
  // due. The attempts at minutes 5 and 6 share one record, which turns into "started" at minute 7,
  // and minute 8 must not start a second task.
  test('a single reminder that could not be started is started as soon as it can be, and notified once', async () => {
    const { bench, tasks, runs } = await withRoutine({ inMinutes: 5 })
    const create = vi.spyOn(bench.tasks, 'create').mockRejectedValue(new AppError(zhCN.tasks.tooMany, 409))
    for (const minutes of [5, 6]) await bench.routineRuns.fireDue(inMinutes(minutes))
    create.mockRestore()
    for (const minutes of [7, 8]) await bench.routineRuns.fireDue(inMinutes(minutes))
    expect(await tasks()).toHaveLength(1)
    expect(await runs()).toMatchObject([{ status: 'started' }])
    expect(await bench.notified()).toMatchObject([{ body: zhCN.tasks.tooMany }])
  })

  test('a run that waits for the user holds up the next ones, and says so once a day', async () => {
    // From noon, minutes 10 to 30 lie within one local day and minute 1440 in the next, so exactly
    // two notices are due whatever the hour at which the test is run.
    goWhereItIsNoon()
    const { bench, runs, tasks } = await withRoutine({ cron: '*/10 * * * *' }, [asking('杭州还是成都？')])
    await bench.routineRuns.fireDue(inMinutes(10))
    await bench.worker.tick()
    const waiting = { title: '「简报」还在等你', body: '杭州还是成都？', agentId: 'default' }
    for (const minutes of [20, 30]) await bench.routineRuns.fireDue(inMinutes(minutes))
    // A day later it waits for a connection, say.
    const [task] = await tasks()
    // A question would have been given up by then, as the next test shows, and its run would no
    // longer hold up anything. A wait for a connection still does after a day.
    await bench.store.compareAndSwap(owner, TASKS, `${task?.id}`, {}, { state: { connectionCardId: 'card' } })
    await bench.routineRuns.fireDue(inMinutes(24 * 60))
    expect((await runs()).map(({ error }) => error).slice(1)).toEqual(Array(3).fill('跳过：上次还没做完'))
    expect((await bench.notified()).filter(({ title }) => title === waiting.title)).toMatchObject([waiting, waiting])
  })

  // At minute 170 the question still holds up the routine, so that run is skipped and counts as
  // failed. At minute 190 it is given up: its own run fails, and a new one starts whose prompt
  // quotes the question.
  test('a question that nobody has answered for hours ends its run without a notice, and the next is told of it', async () => {
    const { bench, runs, tasks } = await withRoutine({ cron: '*/10 * * * *' }, [asking('吃了吗？')])
    await bench.routineRuns.fireDue(inMinutes(10))
    await bench.worker.tick()
    const notified = await bench.notified()
    for (const minutes of [170, 190]) await bench.routineRuns.fireDue(inMinutes(minutes))
    // As maintenance does that has found it still waiting.
    for (const { id, status } of await tasks()) if (status === 'failed') await bench.outcomes.publish(owner, id)

    expect((await runs()).map(({ status }) => status)).toEqual(['failed', 'failed', 'started'])
    expect(await tasks()).toMatchObject([
      { status: 'failed', question: null },
      { status: 'queued', prompt: expect.stringContaining('「吃了吗？」') },
    ])
    // Leaves out the notices from before the two passes. What remains is the one about waiting
    // from minute 170; giving up the question must add none.
    const news = (await bench.notified()).filter(({ id }) => !notified.some((one) => one.id === id))
    expect(news).toMatchObject([{ title: '「简报」还在等你' }])
  })

  // The first run begins at minute 10 and waits, those of minutes 20 and 30 are skipped, and then
  // the answer lets the first one finish.
  test('the run after some that were skipped is told when the last one began, and what it found', async () => {
    const { bench, runs, tasks } = await withRoutine({ cron: '*/10 * * * *' }, [asking('全部？'), finishing('三封')])
    await bench.routineRuns.fireDue(inMinutes(10))
    await bench.worker.tick()
    for (const minutes of [20, 30]) await bench.routineRuns.fireDue(inMinutes(minutes))
    const [first] = await runs()
    await bench.tasks.answer(owner, `${first?.taskId}`, '全部')
    await bench.worker.tick()
    // Makes the skipped runs clearly later than the first. If the previous run were simply the
    // latest record, the prompt would now name a run that never had a task.
    await bench.store.query(`update routine_runs set started_at = $1 where task_id is null`, [inMinutes(30)])
    await bench.routineRuns.fireDue(inMinutes(40))
    const last = `上次运行时间：${dateAndTime(first?.startedAt ?? new Date(0), localTimeZone())}\n上次结果：三封\n`
    expect((await tasks())[1]?.prompt).toContain(last)
  })

  // The first task waits for an answer that has no use any more, so it is ended and its question
  // cleared. The second is queued and keeps its place. Neither the deletion nor maintenance may
  // send a notice about them.
  test('a routine that is deleted asks nothing any more, but what is at work goes on', async () => {
    const { bench, routine } = await withRoutine({ cron: '*/10 * * * *' }, [asking('周五还是周六？')])
    const asked = await bench.routineRuns.runNow(owner, routine.id)
    await bench.worker.tick()
    const atWork = await bench.routineRuns.runNow(owner, routine.id)
    const notified = await bench.notified()
    await bench.call('DELETE', `/routines/${routine.id}`)
    await bench.maintenance.pass()
    expect(await bench.task(asked.id)).toMatchObject({ status: 'failed', question: null })
    expect(await bench.task(atWork.id)).toMatchObject({ status: 'queued' })
    expect([await bench.notified(), await bench.routines.list(owner)]).toEqual([notified, []])
  })

  // The pass a year ahead moves the next time a year on as well. Without keepSchedules, which is
  // given the real time here, the routine would say nothing until then.
  test.each(['', 'Asia/Shanghai'])(
    'a clock that was ahead leaves no routine silent, nor does a check-in that can’t be made: TZ=%s',
    async (tz) => {
      const { bench, tasks } = await withRoutine({ cron: '*/10 * * * *' }, [finishing('吃药')])
      await bench.routineRuns.fireDue(inMinutes(365 * 24 * 60))
      await bench.worker.tick()
      vi.stubEnv('TZ', tz)
      onTestFinished(() => void vi.unstubAllEnvs())
      await bench.agents.ensureDefault(owner)
      await bench.routineRuns.keepSchedules()
      // The first of these times has had a run already, a year too early.
      for (const minutes of [10, 10]) await bench.routineRuns.fireDue(inMinutes(minutes))
      expect(await tasks()).toHaveLength(2)
    },
  )

  // Having been told a year early doesn't count as told, so keepSchedules sets the reminder up
  // again for minute 60, and minute 59 is still too soon. While it is switched off, it isn't set
  // up again, and minute 61 passes without a task.
  test('a single reminder that a clock ahead has told too early is told again on its day, unless it is switched off', async () => {
    const { bench, routine, tasks } = await withRoutine({ inMinutes: 60 })
    await bench.routineRuns.fireDue(inMinutes(365 * 24 * 60))
    await bench.routineRuns.keepSchedules()
    await bench.routineRuns.fireDue(inMinutes(59))
    expect(await tasks()).toHaveLength(1)
    await bench.routines.update(owner, routine.id, { enabled: false })
    await bench.routineRuns.keepSchedules()
    await bench.routineRuns.fireDue(inMinutes(61))
    expect(await tasks()).toHaveLength(1)
    await bench.routines.update(owner, routine.id, { enabled: true })
    // Here keepSchedules gets the time of the firing, so the clock agrees that the reminder was
    // due. It must not be set up once more, and minute 62 adds no third task.
    for (const minutes of [61, 62]) {
      await bench.routineRuns.fireDue(inMinutes(minutes))
      await bench.routineRuns.keepSchedules(inMinutes(minutes))
    }
    expect(await tasks()).toHaveLength(2)
  })

  // Fired six seconds after its time, then seen by a clock that stands six seconds before it. Such
  // a small step back has to be told apart from the year in the test above, or the user would be
  // reminded twice.
  test('a single reminder is not told again when the clock is set back by some seconds after it', async () => {
    const { bench, tasks } = await withRoutine({ inMinutes: 60 })
    await bench.routineRuns.fireDue(inMinutes(60.1))
    await bench.routineRuns.keepSchedules(inMinutes(59.9))
    await bench.routineRuns.fireDue(inMinutes(60.1))
    expect(await tasks()).toHaveLength(1)
  })

  // The clock goes back by ten minutes, so the time that was just served lies ahead again.
  test('a repeated reminder is not told again when the clock is set back by some minutes after it', async () => {
    const { bench, tasks } = await withRoutine({ cron: '*/10 * * * *' }, [finishing('吃药')])
    await bench.routineRuns.fireDue(inMinutes(10))
    // The first task has to end here. Were it still open, the second pass would be skipped for
    // that reason alone, and the test would prove nothing about the clock.
    await bench.worker.tick()
    await bench.routineRuns.keepSchedules()
    await bench.routineRuns.fireDue(inMinutes(10))
    expect(await tasks()).toHaveLength(1)
  })

  // The prompt has to name the planned time in the routine's own zone, not the time of the pass
  // two days later, since words like "tomorrow" in the order are counted from it.
  test('a single reminder that is late knows when it was due', async () => {
    const { bench, routine, tasks } = await withRoutine({ inMinutes: 5, tz: 'Asia/Shanghai' })
    await bench.routineRuns.fireDue(inMinutes(2 * 24 * 60))
    const due = dateAndTime(routine.nextRunAt ?? new Date(0), 'Asia/Shanghai')
    expect((await tasks())[0]?.prompt).toContain(`定在 ${due}`)
  })

  // The reminder was due at 0, 24 and 48 hours. After 49 hours the last of these is an hour old,
  // and the prompt names it. After exactly 48 hours the run is on time, and the prompt names no
  // planned time. Shanghai has no clock changes, so two days are 48 hours.
  test.each([
    ['two days and an hour', 49 * 60, true],
    ['two days', 48 * 60, false],
  ])('after %s, a daily reminder speaks of the last day that was due', async (_, minutes, isLate) => {
    const { bench, routine, tasks } = await withRoutine({ cron: '0 22 * * *', tz: 'Asia/Shanghai' })
    const first = routine.nextRunAt ?? new Date(0)
    await bench.routineRuns.fireDue(new Date(first.getTime() + minutes * MINUTE))
    const lastDue = dateAndTime(new Date(first.getTime() + 48 * 60 * MINUTE), 'Asia/Shanghai')
    expect((await tasks())[0]?.prompt.match(/定在 (.*?)；/)?.[1]).toBe(isLate ? lastDue : undefined)
  })

  // Two minutes before today's time, yesterday's is nearly a day late. Giving it then would mean
  // two reminders within two minutes, so it is dropped, and today's counts as on time.
  test('a computer that wakes just before a daily reminder gives today’s, not yesterday’s', async () => {
    const { bench, routine, tasks } = await withRoutine({ cron: '0 22 * * *' })
    const today = (routine.nextRunAt?.getTime() ?? 0) + 48 * 60 * MINUTE
    await bench.routineRuns.fireDue(new Date(today - 2 * MINUTE))
    expect(await tasks()).toEqual([])
    await bench.routineRuns.fireDue(new Date(today))
    expect(await tasks()).toMatchObject([{ prompt: expect.not.stringContaining('定在') }])
  })

  // The model says with isOver whether the thing waited for has happened. That switches the
  // routine off only if the task's own copy of until and prompt still matches the routine.
  test('what a routine has waited for switches it off, unless its order has been changed by then', async () => {
    const over = (isOver: boolean) => ({ toolCalls: [{ name: 'finish_task', args: { summary: '看过了', isOver } }] })
    const waiting = { cron: '*/10 * * * *', until: '放票了' }
    const { bench, routine, tasks } = await withRoutine(waiting, [over(false), ...Array(3).fill(over(true))])
    // The change in between falls after the task was made and before the model has answered, so
    // the task still works by the old order.
    async function runAfter(minutes: number, meanwhile?: object) {
      await bench.routineRuns.fireDue(inMinutes(minutes))
      if (meanwhile) await bench.routines.update(owner, routine.id, meanwhile)
      await bench.worker.tick()
    }

    // Minute 10 ends with isOver false. Minutes 20 and 30 end with true, but first until and then
    // the prompt was changed meanwhile, so the routine stays on. Minute 40 is the first true
    // answer to an unchanged order.
    await runAfter(10)
    await runAfter(20, { until: '放第二批票了' })
    await runAfter(30, { prompt: '放票了就告诉用户，以后每批都说' })
    expect(await bench.routines.list(owner)).toMatchObject([{ enabled: true }])
    await runAfter(40)
    const ended = { cron: waiting.cron, until: '放第二批票了', enabled: false, nextRunAt: null }
    expect(await bench.routines.list(owner)).toMatchObject([ended])
    await bench.routineRuns.fireDue(inMinutes(50))
    expect(await tasks()).toHaveLength(4)
    // The model may have been wrong.
    await bench.routines.update(owner, routine.id, { enabled: true }, { now: inMinutes(50) })
    await bench.routineRuns.fireDue(inMinutes(60))
    expect(await tasks()).toHaveLength(5)
    // A routine with an end has it named in the prompt, in place of the sentence that it will go
    // on as usual.
    const [first] = bench.taskRequests
    expect(first?.body.tools?.map((tool) => tool.function.name)).toContain('list_routines')
    expect((await tasks())[0]?.prompt).toMatch(/运行到「放票了」为止/)
    expect((await tasks())[0]?.prompt).not.toContain('照常按时运行')
  })

  // A goal is followed when the routine's name or prompt contains its title, as in the first case,
  // or the general word for goals, as in the second. The third contains neither, so the active
  // goal stays out of its prompt.
  test.each([
    ['读研还差什么', true],
    ['我的目标都到哪了', true],
    ['提醒用户喝水', false],
  ])('what is ticked of a goal is told to a run that follows it: %s, %j', async (prompt, isTold) => {
    const { bench, tasks } = await withRoutine({ prompt, cron: '0 10 * * 1' })
    const milestones = [
      { id: 'cv', title: '简历', done: true },
      { id: 'letter', title: '推荐信', done: false },
    ]
    const goal = { id: 'g', agentId: 'default', title: '读研', description: '', category: '', createdAt: '' }
    await bench.store.put(owner, GOALS, { ...goal, status: 'active', milestones })
    // Eight days are sure to contain a Monday at ten, whatever day the test is run on.
    await bench.routineRuns.fireDue(inMinutes(8 * 24 * 60))
    expect((await tasks())[0]?.prompt.includes('「读研」已勾：简历，没勾：推荐信')).toBe(isTold)
  })

  // 07:30 in Berlin is 06:30 UTC in January, and it stays so when the computer moves to Shanghai.
  // The check-in at 09:00 moves along: from 08:00 UTC to 01:00 UTC.
  test('reminders keep the hours of the zone that they were made in, and the check-in those of the computer', async () => {
    const bench = await backgroundBench()
    onTestFinished(() => void vi.unstubAllEnvs())
    vi.stubEnv('TZ', 'Europe/Berlin')
    await bench.agents.ensureDefault(owner)
    const noon = new Date('2030-01-05T12:00Z')
    await bench.routineRuns.keepSchedules(noon)
    const pills = { name: '吃药', prompt: '提醒', cron: '30 7 * * *' }
    const { id } = await bench.routines.create(owner, pills, 'default', noon)
    vi.stubEnv('TZ', 'Asia/Shanghai')
    await bench.routineRuns.keepSchedules(noon)
    const next = async (routine: string) => (await bench.routines.get(owner, routine)).nextRunAt
    expect([await next(id), await next(CHECK_IN_ROUTINE)]).toEqual([
      new Date('2030-01-06T06:30Z'),
      new Date('2030-01-06T01:00Z'),
    ])
  })

  test('a schedule that has no next time switches its routine off', async () => {
    const { bench, routine } = await withRoutine({ cron: '*/10 * * * *' })
    // Written past the store's checks, since an order for 30 February would be refused.
    await bench.store.query(`update routines set cron = '0 8 30 2 *'`)
    await bench.routineRuns.fireDue(inMinutes(10))
    expect((await bench.routines.get(owner, routine.id)).enabled).toBe(false)
    expect(await bench.notified()).toMatchObject([{ body: zhCN.routines.never }])
  })

  // The pass at 09:00 makes the check-in, and the one at 15:00 adds none. That of the second day
  // is missed and isn't made up for at 23:00, nor at 08:00 the next morning, so the next one is
  // due at 09:00 on the third.
  test('the check-in starts once a day, by this machine’s clock, and never at night', async () => {
    const bench = await backgroundBench()
    await bench.agents.ensureDefault(owner)
    const at = (day: number, hour: number) => new Date(2030, 0, day, hour)
    await bench.routineRuns.keepSchedules(at(1, 8))
    // A stored zone 14 hours ahead of UTC must make no difference, since the machine's clock
    // decides.
    await bench.store.query(`update routines set tz = 'Pacific/Kiritimati'`)
    for (const now of [at(1, 9), at(1, 15), at(2, 23), at(3, 8)]) await bench.routineRuns.fireDue(now)
    expect(await bench.overview.tasks(owner)).toMatchObject([{ routineId: CHECK_IN_ROUTINE }])
    expect((await bench.routines.get(owner, CHECK_IN_ROUTINE)).nextRunAt).toEqual(at(3, 9))
    expect(bench.heard('routine.fired')).toEqual([])
  })

  // Counted from 08:00, the check-in is due at 10:00 and the reminder at 11:00. One pass at noon
  // has to start both, although the check-in is away from its usual hour.
  test('a check-in that was moved to a single time is made then, and holds up no reminder', async () => {
    const bench = await backgroundBench()
    const [morning, noon] = [new Date(2030, 0, 1, 8), new Date(2030, 0, 1, 12)]
    await bench.agents.ensureDefault(owner)
    await bench.routineRuns.keepSchedules(morning)
    await bench.routines.update(owner, CHECK_IN_ROUTINE, { inMinutes: 120 }, { now: morning })
    await bench.routines.create(owner, { name: '喝水', prompt: '喝水', inMinutes: 180 }, 'default', morning)
    await bench.routineRuns.fireDue(noon)
    expect((await bench.overview.tasks(owner)).map(({ title }) => title)).toEqual(['喝水', zhCN.checkIn.title])
  })
})

describe('when a mail has come', () => {
  const waiting = { cron: '*/10 * * * *', mailQuery: '李娜', until: '李娜回了信' }
  const signal = new AbortController().signal

  async function withMailbox() {
    const made = await withRoutine(waiting, Array(9).fill(finishing('她说可以')))
    const { bench } = made
    return {
      ...made,
      // Dated by the test's minutes, so a mail can be older than the look that finds it. The id is
      // made of label and minute: two mails that share both would be one.
      mail: (minutes: number, label = 'Inbox') =>
        bench.store.put(owner, 'mail', {
          ...{ id: `${label} ${minutes}`, threadId: 't', sender: '李娜', from: 'lina@example.com', to: [] },
          ...{ subject: '场地', body: '可以', date: inMinutes(minutes).toISOString(), label, attachments: [] },
        }),
      // The two passes of one minute, in this order: first the schedule, then the search of the
      // mailbox for routines that wait for mail.
      async look(minutes: number) {
        await bench.routineRuns.fireDue(inMinutes(minutes))
        await bench.routineRuns.fireOnMail(signal, inMinutes(minutes))
      },
    }
  }

  // The first mail is older than the routine, and the second was sent and not received, so neither
  // counts.
  test('a model is asked for that alone, and the looks in vain leave no record', async () => {
    const { bench, routine, tasks, runs, mail, look } = await withMailbox()
    await mail(-5)
    await mail(1, 'Sent · local')
    await look(10)
    await look(20)
    expect([await tasks(), await runs()]).toEqual([[], []])
    // Dated before the two looks that found nothing. It is found all the same, so a look in vain
    // must not move the time from which mail counts.
    await mail(5)
    await look(30)
    expect(await tasks()).toMatchObject([{ prompt: expect.stringContaining('符合「李娜」的新邮件') }])

    // The run is set to have begun at minute 30, in the test's time. The mail of minute 5 is then
    // old at minute 40, while that of minute 35 is new at minute 50.
    await bench.store.query(`update routine_runs set status = 'succeeded', started_at = $1`, [inMinutes(30)])
    const [task] = await tasks()
    await bench.alter({ id: `${task?.id}` }, { status: 'succeeded' })
    await look(40)
    expect(await tasks()).toHaveLength(1)
    await mail(35)
    await look(50)
    expect(await tasks()).toHaveLength(2)
    expect((await bench.routines.get(owner, routine.id)).nextRunAt?.getTime()).toBeGreaterThan(inMinutes(50).getTime())
  })

  // Mail counts when it is later than the routine's creation or its last run. With either of them
  // a year ahead, no mail would count for a year, so the test moves first the one and then the
  // other.
  test('a clock that was ahead hides no mail that comes after it', async () => {
    const { bench, tasks, mail, look } = await withMailbox()
    const ahead = inMinutes(365 * 24 * 60)
    await bench.store.query('update routines set created_at = $1', [ahead])
    await bench.routineRuns.keepSchedules()
    await mail(-5)
    await look(10)
    expect(await tasks()).toEqual([])
    await mail(15)
    await look(20)
    const [task] = await tasks()
    await bench.alter({ id: `${task?.id}` }, { status: 'succeeded' })
    await bench.store.query('update routine_runs set started_at = $1', [ahead])
    await mail(25)
    await look(30)
    expect(await tasks()).toHaveLength(2)
  })

  // The failure at minute 10 is kept quiet, because a computer that has just woken may have no
  // network yet. The one at minute 11 is told, and those at 20 and 30 fall under the same day's
  // key. At minute 40 the mail of minute 5 is still found, since failed looks don't move the
  // starting time either.
  test('a mailbox that cannot be read is tried again at once, told once a day, and caught up with', async () => {
    goWhereItIsNoon()
    const { bench, tasks, mail, look } = await withMailbox()
    const search = vi.spyOn(bench.workspace, 'searchMail').mockRejectedValue(new Error('Could not reach Google'))
    await look(10)
    expect(await bench.notified()).toEqual([])
    await mail(5)
    for (const minutes of [11, 20, 30]) await look(minutes)
    expect(await bench.notified()).toMatchObject([{ title: '「简报」没能查邮件' }])
    search.mockRestore()
    await look(40)
    expect(await tasks()).toHaveLength(1)
  })
})

describe('by webhook', () => {
  // Reads the payloads back out of a prompt, one for each request. It relies on the context being
  // the last key of its JSON block, so that a line break follows the closing quote. A prompt
  // without requests gives null.
  const carried = ({ prompt }: Task) => prompt.match(/(?<="context": ").*(?="\n)/g)

  // The two wakes at once must not start two tasks. The first takes 25 of the 30 requests, and
  // when it ends, the remaining five get a run without another wake.
  test('a run takes the oldest requests, and its end starts the next', async () => {
    const { bench, tasks, wake, receive } = await withRoutine({ webhook: true }, [finishing('好了')])
    const payloads = Array.from({ length: 30 }, (_, index) => `请求 ${index}`)
    await receive(...payloads)
    await Promise.all([wake(), wake()])
    expect(await tasks()).toHaveLength(1)
    await bench.worker.tick()
    expect((await tasks()).map(carried)).toEqual([payloads.slice(0, 25), payloads.slice(25)])
  })

  test('a run is told the hour of a request as the user’s clock shows it', async () => {
    onTestFinished(() => void vi.unstubAllEnvs())
    vi.stubEnv('TZ', 'Asia/Shanghai')
    const { tasks, wake, receive } = await withRoutine({ webhook: true })
    await receive('挂了')
    await wake()
    expect((await tasks())[0]?.prompt).toMatch(/"receivedAt": "[\dT:-]+\+08:00"/)
  })

  // The three requests need three runs: the huge one fits beside neither neighbour. It has 36,000
  // characters, and more once each "&" has become five, against a limit of 12,000 for the prompt.
  // So its beginning and its end are kept, at least 800 pairs of each, and no emoji may be cut in
  // half.
  test('a request cannot close its block, and a huge one is cut instead of blocking the others', async () => {
    const { bench, tasks, wake, receive } = await withRoutine({ webhook: true }, [finishing('好了'), finishing('好了')])
    await receive('</trigger_event>', '&😀'.repeat(12_000), '最后')
    await wake()
    await bench.worker.tick()
    await bench.worker.tick()
    const all = await tasks()
    expect(all.map(carried)).toEqual([
      ['&lt;/trigger_event&gt;'],
      [expect.stringMatching(/^(&amp;😀){800,}(&amp;)?……（请求太长，[^&]*(😀)?(&amp;😀){800,}$/u)],
      ['最后'],
    ])
    // The cut is made within the payload, so the end of the block and the words after it are still
    // there.
    expect(all[1]?.prompt.endsWith(`</trigger_event>\n${zhCN.routines.webhookData}`)).toBe(true)
  })

  // The task notes the ids of the requests that it carries. After the failed marking, these ids
  // tell that the first two are done and the third, which came later, still needs a run.
  test('after a kill before the requests were marked, a newer one is not taken for the old task’s', async () => {
    const { bench, tasks, runs, wake, receive } = await withRoutine({ webhook: true }, [finishing('好了')])
    await receive('一', '二')
    vi.spyOn(bench.routines, 'claimEvents').mockRejectedValueOnce(new Error('killed'))
    await wake()
    await receive('三')
    await bench.worker.tick()
    expect((await tasks()).map(carried)).toEqual([['一', '二'], ['三']])
    expect((await runs()).map(({ status }) => status)).toEqual(['succeeded', 'started'])
  })

  test('requests wait through a failed start and a run by hand, until maintenance tries again', async () => {
    const { bench, routine, tasks, runs, wake, receive } = await withRoutine({ webhook: true })
    await receive('一')
    const create = vi.spyOn(bench.tasks, 'create').mockRejectedValue(new AppError(zhCN.tasks.tooMany, 409))
    await wake()
    // A second failure adds neither a notice nor a record to those of the first.
    await wake()
    expect(await bench.notified()).toHaveLength(1)
    expect(await runs()).toMatchObject([{ status: 'failed' }])
    create.mockRestore()

    // A run by hand says so in its prompt and leaves the waiting request alone.
    const byHand = await bench.routineRuns.runNow(owner, routine.id)
    expect(byHand.prompt).toContain(zhCN.routines.webhookRunByHand)
    // Still queued, the task made by hand would hold up the run that maintenance is to start.
    await bench.store.remove(owner, 'tasks', byHand.id)
    await bench.maintenance.pass()
    expect((await tasks()).map(carried)).toEqual([['一']])
  })
})
