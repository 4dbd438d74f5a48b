/*
 * Calls the routine tools by name, as a model would, and checks what their answers tell it: the
 * stored routine, a refusal, or notes on cost, overlap and runs under way. Each test builds its
 * own bench through `setUp` and then acts only through `call`, except where a run has to be fired
 * or a second agent made. Where a note is built from a constant of tool-notes.ts the test compares
 * with that constant; the timing notes are recognised by a fragment of their text.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { backgroundBench, owner } from '../../../test/background.ts'
import { ALSO_RINGING, CHECK_IN_ELSEWHERE, HAS_ENDED, IS_OFF, STAYS_OFF, THEIR_OWN, UNDER_WAY } from './tool-notes.ts'
import { routineTools } from './tools.ts'

/**
 * Fragments that each occur in just one of the timing notes, so the tests can tell which notes
 * were given without repeating them whole.
 */
const COST = '模型调用'
const POWER = '手机闹钟'
const DAYS = '每个月从头数'
const EITHER = '符合一个就会运行'
const LUNAR = '农历'
const ONLY_MAIL = '没来信时也要提醒'
const pills = { name: '降压药', prompt: '提醒用户吃降压药' }

/**
 * The tools are built anew for each call with the given agent's id, so one test can act as several
 * agents over the same stores. A misspelt tool name gives undefined instead of an error, which the
 * cast hides.
 */
async function setUp() {
  const bench = await backgroundBench()
  const toolsOf = (agentId: string) =>
    routineTools({ ...bench, owner, agentId, publicUrl: 'http://host/', hasMail: true })
  const call = async (name: string, args: object = {}, agentId = 'default') =>
    (await toolsOf(agentId)
      .find((tool) => tool.name === name)
      ?.execute(args)) as Record<string, unknown> & { id: string; note?: string }
  await bench.agents.ensureDefault(owner)
  return { bench, call }
}

// The routine that stands rings at 8. The same words at 9 count as a repetition, at 20 they don't,
// and another purpose at 9 doesn't either.
test.each([
  ['at another hour', { ...pills, cron: '0 9 * * *' }, true],
  ['in other words', { name: '吃降压药', prompt: '该吃药了', cron: '0 9 * * *' }, true],
  ['for another hour of the day', { ...pills, cron: '0 20 * * *' }, false],
  ['for something else', { name: '喝水', prompt: '提醒用户喝水', cron: '0 9 * * *' }, false],
])('a reminder that is made once more %s names the one that stands: %j', async (_, input, isNamed) => {
  const { call } = await setUp()
  const { id } = await call('create_routine', { ...pills, cron: '0 8 * * *' })
  const made = await call('create_routine', input)
  expect(made.alsoRinging).toEqual(isNamed ? [expect.objectContaining({ id, name: pills.name })] : undefined)
  // In the cases with false there must be a note all the same, as undefined isn't false. The note
  // about the phone's alarm, which a daily cron gets, sees to that.
  expect(made.note?.includes(ALSO_RINGING)).toBe(isNamed)
})

test.each([
  [{ cron: '0 8 * * *' }, [POWER]],
  [{ cron: '0,30 8 * * *' }, [POWER]],
  [{ cron: '0 8 */2 * *' }, [POWER, DAYS]],
  [{ cron: '0 9 1-7 * 1' }, [POWER, EITHER]],
  [{ cron: '0 9 26 1 *' }, [POWER, LUNAR]],
  [{ cron: '*/10 * * * *', until: '放票了' }, [POWER, COST]],
  [{ cron: '*/10 * * * *', mailQuery: 'from:lina@example.com' }, [ONLY_MAIL]],
  [{ webhook: true }, []],
])('what %j costs and needs is said when it is made', async (when, notes) => {
  const { call } = await setUp()
  const { note = '' } = await call('create_routine', { ...pills, ...when })
  // The filter gives the words in the order of this array, not of the note, so the table has to
  // list them in that order too.
  expect([POWER, COST, DAYS, EITHER, LUNAR, ONLY_MAIL].filter((word) => note.includes(word))).toEqual(notes)
})

test('only a routine that repeats can wait for something', async () => {
  const { call } = await setUp()
  const refusal = { error: zhCN.routines.onlyRepeating }
  expect(await call('create_routine', { ...pills, inMinutes: 5, until: '放票了' })).toEqual(refusal)
  const { id } = await call('create_routine', { ...pills, cron: '0 8 * * *', until: '月底' })
  expect(await call('update_routine', { id, at: '2020-01-01T08:00', until: '放票了' })).toHaveProperty('error')
  // The refused update before this stored nothing, and a patch that doesn't name `until` leaves
  // it. Moving to a single run, below, drops it unasked.
  expect(await call('update_routine', { id, name: '药' })).toMatchObject({ until: '月底' })
  expect(await call('update_routine', { id, inMinutes: 5 })).not.toHaveProperty('until')
})

test('a routine that is to go on for good waits for nothing any more', async () => {
  const { call } = await setUp()
  const waiting = { cron: '0 8 * * *', until: '李娜回了信', mailQuery: 'from:lina@example.com' }
  const { id } = await call('create_routine', { ...pills, ...waiting })
  // The word 无 clears a field. Here it takes away `mailQuery` while `until` stands, which the note
  // has to say because the prompt was changed.
  const stillWaits = await call('update_routine', { id, prompt: '她每次来信都说', until: '', mailQuery: '无' })
  expect(stillWaits).toMatchObject({ until: waiting.until, note: expect.stringMatching(/^until 照旧/) })
  expect(stillWaits).not.toHaveProperty('mailQuery')
  expect(await call('update_routine', { id, until: '无' })).not.toHaveProperty('until')
})

test('a change of what has ended is no success', async () => {
  const { bench, call } = await setUp()
  const { id } = await call('create_routine', { ...pills, inMinutes: 5 })
  // The time is passed in: six minutes on, the routine due in five has fired and is over.
  await bench.routineRuns.fireDue(new Date(Date.now() + 6 * 60_000))
  expect((await call('update_routine', { id, prompt: '提醒用户吃两片' })).note).toContain(HAS_ENDED)
})

test('a change or a deletion that comes too late for a run says so', async () => {
  const { bench, call } = await setUp()
  const { id } = await call('create_routine', { ...pills, cron: '0 8 * * *' })
  expect((await call('update_routine', { id, enabled: false })).note).toBe(STAYS_OFF)
  // A new cron doesn't switch a routine on again, and one that is off gets no timing notes, so the
  // note is this text alone.
  expect((await call('update_routine', { id, cron: '0 9 * * *' })).note).toBe(IS_OFF)
  await bench.routineRuns.runNow(owner, id)
  expect((await call('update_routine', { id, enabled: false })).note).toBe(STAYS_OFF + UNDER_WAY)
  expect((await call('delete_routine', { id })).note).toBe(UNDER_WAY)
})

test('the list tells what classmates have, without a way to change it', async () => {
  const { bench, call } = await setUp()
  expect(await call('list_routines')).toEqual({ routines: [], note: CHECK_IN_ELSEWHERE })
  const { id: agentId } = await bench.agents.create(owner, { name: '小茶' })
  await call('create_routine', { ...pills, cron: '0 8 * * *' }, agentId)
  const { ofClassmates, note } = await call('list_routines')
  // `toEqual` allows no further fields: without an id there is nothing to hand to `update_routine`
  // or `delete_routine`.
  expect(ofClassmates).toEqual([
    {
      classmate: '小茶',
      name: pills.name,
      cron: '0 8 * * *',
      enabled: true,
      nextRun: expect.stringContaining('08:00'),
    },
  ])
  expect(note).toBe(THEIR_OWN + CHECK_IN_ELSEWHERE)
})

test('a rule by another place’s clock says when that is here', async () => {
  vi.stubEnv('TZ', 'Asia/Shanghai')
  onTestFinished(() => void vi.unstubAllEnvs())
  const { call } = await setUp()
  const rule = { ...pills, cron: '0 9 * * *' }
  const there = await call('create_routine', { ...rule, tz: 'Asia/Tokyo' })
  // Tokyo is an hour ahead of Shanghai all year round, so 09:00 there is 08:00 here whatever day
  // the test runs.
  expect([there.nextRun, there.nextRunHere]).toEqual([expect.stringMatching(/09:00$/), expect.stringMatching(/08:00$/)])
  expect(await call('create_routine', { ...rule, name: '这里' })).not.toHaveProperty('nextRunHere')
})
