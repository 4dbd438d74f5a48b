/*
 * Plays whole nights of consolidation with scripted model replies, then compares the recorded runs
 * and the memories that are left. A night moves the test clock, starts a fresh consolidator and
 * looks up the run stored for the agent `default`, so what carries over from one night to the next
 * has to come from the store. The second group starts from one shortened lesson and changes
 * something before it undoes the run, since what an undo may touch depends on what happened in
 * between.
 */
import { once } from 'node:events'
import { describe, expect, test, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { captureLog } from '../../../../test/log.ts'
import { finishedTask, memoryBench, own, owner, present } from '../../../../test/memory.ts'
import { MemoryConsolidator } from './consolidator.ts'

/**
 * At 17 characters this is longer than `SHORTER` with its 9, so a rewrite from one to the other
 * shrinks the memory. The case that appends two characters goes the other way and is discarded.
 */
const GUESS = '猜测：改了日期之后也许要再查询一次'
const SHORTER = '改日期后要重新查询'
/**
 * The extra fields are spread last, so a case can replace the default evidence as well as add new
 * content.
 */
const check = (id: string, verdict: string, fields: object = {}) => ({
  id,
  verdict,
  evidence: '重新查询',
  reason: '记录如此',
  ...fields,
})

async function setUp() {
  const log = captureLog()
  const bench = await memoryBench()
  const consolidator = new MemoryConsolidator(bench)
  const context = {
    // Answers the same finished task for any id, dated by the test clock, so the task is newer
    // than the runs of earlier nights.
    task: async () => finishedTask({ updatedAt: bench.now().toISOString() }),
    agent: async () => ({ name: '墨萤' }),
  }
  let day = 0

  /** The next night's run, as a server that has just started would make it. Its clock is behind the database's. */
  async function night(reply?: object, { hour = 3, days = 1 } = {}) {
    if (reply) bench.replies(reply)
    // With `days: 0` the same day is tried again. This shows whether the stored claim holds, since
    // a new consolidator remembers no day.
    day += days
    bench.clock.time = new Date(2020, 0, day, hour)
    await new MemoryConsolidator(bench).nightly(context)
    // The id is built with a single padded digit, so a test can go up to day 9. No run under that
    // id gives `undefined`, which is how the tests see that nothing was begun.
    return (await consolidator.list(owner)).find(({ id }) => id === `default:2020-01-0${day}`)
  }
  async function addEpisodes(count: number) {
    const ids: string[] = []
    for (let n = 0; n < count; n++) {
      ids.push(
        present(await bench.former.formMemory(owner, { content: `一起做的第${n}件事`, kind: 'episode' }, own)).id,
      )
    }
    return ids
  }
  const undo = (run?: { id: string }) => consolidator.undo(owner, String(run?.id))
  const failures = () => log.lines().filter(({ message }) => message === 'memory consolidation failed')
  return { ...bench, failures, consolidator, context, night, addEpisodes, undo }
}

describe('a run', () => {
  test('verifies a lesson, which then reaches prompts and is not examined again', async () => {
    const { memories, complete, learn, night, undo } = await setUp()
    const inPrompts = async () => (await memories.retrieve(owner, { agentId: 'default' })).total
    const { id } = await learn(GUESS)
    // One o'clock is before the starting hour, so the model isn't asked and the scripted reply is
    // still there for the second call, at three on the same day.
    expect(await night({ checks: [check(id, 'correct')] }, { hour: 1 })).toBeUndefined()
    const run = await night(undefined, { days: 0 })
    expect([run, await inPrompts()]).toMatchObject([{ status: 'done', verified: [id] }, 1])

    expect(await undo(run)).toEqual({ removed: [], restored: [], unverified: [id] })
    // The awaits run in order. The second undo finds no run with status "done". The following
    // night has no agenda, because an undone run still counts as having examined this wording.
    expect([await undo(run), await inPrompts(), await night()]).toEqual([undefined, 0, undefined])
    expect(complete).toHaveBeenCalledTimes(1)
  })

  test('is not begun for an agent that is deleted while its agenda is read', async () => {
    const { store, agents, addAgent, learn, complete, consolidator, context } = await setUp()
    await addAgent('lin')
    await learn(GUESS, { agentId: 'lin' })
    // The agent is removed inside the lookup that follows the agenda, just before the day is
    // claimed. The claim then finds no agent to hold, so neither a run nor a model call may
    // follow.
    const agent = () => store.transaction((query) => agents.removeIn(query, owner, 'lin')).then(context.agent)
    await consolidator.nightly({ ...context, agent })
    expect(await consolidator.list(owner)).toEqual([])
    expect(complete).not.toHaveBeenCalled()
  })

  test('lets other work in while it reads a week of tasks, and ends there at a stop', async () => {
    const { store, clock, consolidator, context } = await setUp()
    clock.time = new Date(2020, 0, 1, 3)
    for (const id of ['a', 'b', 'c']) await store.put(owner, 'task-lessons', { id, taskId: id })
    const task = vi.fn(() => {
      // The stop is queued as an immediate, so it gets in only if the loop yields between two
      // tasks. Without that pause all three tasks would be read before it.
      setImmediate(() => void consolidator.stop())
      return context.task()
    })
    await consolidator.nightly({ ...context, task })
    expect(task).toHaveBeenCalledTimes(1)
  })

  const added = { content: '下单前先看余票', basis: '总是如此', taskId: 'task', evidence: '重新查询' }

  // The columns are the title, the reply built from the lesson's id, the status expected and the
  // contents left. "discarded" stands for a plan refused as a whole, "unchanged" for one in which
  // nothing usable remained.
  test.each<[string, (id: string) => object, string, string[]]>([
    ['shortens', (id) => ({ checks: [check(id, 'rewrite', { content: SHORTER })] }), 'done', [SHORTER]],
    ['swaps', (id) => ({ checks: [check(id, 'invalid')], lessons: [added] }), 'done', [added.content]],
    ['lengthens', (id) => ({ checks: [check(id, 'rewrite', { content: `${GUESS}才行` })] }), 'discarded', [GUESS]],
    ['only adds', (id) => ({ checks: [check(id, 'correct')], lessons: [added] }), 'discarded', [GUESS]],
    [
      'makes up its evidence',
      (id) => ({ checks: [check(id, 'invalid', { evidence: '没有这句' })] }),
      'unchanged',
      [GUESS],
    ],
    ['names an unknown task', () => ({ lessons: [{ ...added, taskId: 'other' }] }), 'unchanged', [GUESS]],
    [
      'writes what was forgotten',
      (id) => ({ checks: [check(id, 'rewrite', { content: '忘掉的话。' })] }),
      'unchanged',
      [GUESS],
    ],
    ['makes no sense', () => ({ checks: '都对' }), 'unchanged', [GUESS]],
  ])('whose plan %s', async (_, reply, status, left) => {
    const { memories, keep, learn, night, contents } = await setUp()
    // One case writes this text again with a full stop added and is still refused, so the
    // comparison with what was forgotten can't be by exact text.
    await memories.remove(owner, (await keep('忘掉的话')).id)
    const { id } = await learn(GUESS)
    expect([(await night(reply(id)))?.status, await contents()]).toEqual([status, left])
  })

  test('merges episodes once there are more than five, each into one summary', async () => {
    const { night, addEpisodes, former, contents } = await setUp()
    const [a, b, c] = await addEpisodes(5)
    // The first entry names `a` twice, which counts once. The second wants `b`, which is already
    // taken, and the third names an unknown id, so both are dropped and `c` stays.
    const episodes = [
      { content: '头两件事', absorbs: [a, b, a] },
      { content: '又是这件', absorbs: [b, c] },
      { content: '没有这件', absorbs: [c, 'unknown'] },
    ]
    // Five episodes are left alone, so no run is made and the reply waits. The sixth brings the
    // count over the limit, and the next night uses that same reply.
    expect(await night({ episodes })).toBeUndefined()
    await former.formMemory(owner, { content: '第六件', kind: 'episode' }, own)
    expect((await night())?.retired?.toSorted()).toEqual([a, b].sort())
    expect(await contents()).toEqual(['一起做的第2件事', '一起做的第3件事', '一起做的第4件事', '头两件事', '第六件'])
  })

  test('changes nothing when the user has touched a lesson meanwhile', async () => {
    const { memories, complete, learn, night, contents } = await setUp()
    const { id } = await learn(GUESS)
    complete.mockImplementation(async () => {
      // The confirmation lands while the model is answering. The shorter lesson is inserted before
      // the old one fails to match as unreviewed, so finding just the old text also shows that the
      // insert was rolled back.
      await memories.revise(owner, id, { reviewState: 'confirmed' })
      return JSON.stringify({ checks: [check(id, 'rewrite', { content: SHORTER })] })
    })
    expect([(await night())?.status, await contents()]).toEqual(['discarded', [GUESS]])
  })

  test("that fails has used up its day, and doesn't keep other agents from theirs", async () => {
    const { complete, failures, learn, night, addAgent } = await setUp()
    await addAgent('helper')
    await learn(GUESS)
    await learn(GUESS, { agentId: 'helper' })
    complete.mockRejectedValue(new Error('no model'))
    expect((await night())?.status).toBe('failed')
    // The same day again, with a new consolidator: both agents have a stored run, so the failures
    // stay at two. On the next day the lesson is still due, because a failed run doesn't count as
    // an examination.
    await night(undefined, { days: 0 })
    expect(failures()).toHaveLength(2)
    expect((await night({}))?.status).toBe('unchanged')
  })

  test('is cut short by a stop, which leaves the other agents their day', async () => {
    const { complete, failures, learn, addAgent, consolidator, context } = await setUp()
    await addAgent('helper')
    await learn(GUESS)
    await learn(GUESS, { agentId: 'helper' })
    complete.mockImplementation(async (_model, { signal = new AbortController().signal }) => {
      await once(signal, 'abort')
      throw signal.reason
    })
    // Not awaited, since the model answers nothing until the stop aborts its signal.
    void consolidator.nightly(context)
    await vi.waitFor(() => expect(complete).toHaveBeenCalled(), { timeout: 120_000 })
    await consolidator.stop()
    // One run in the list means that the second agent never claimed its day. The aborted run is
    // stored as failed but not logged as a failure.
    expect([await consolidator.list(owner), failures()]).toMatchObject([[{ status: 'failed' }], []])
  })

  test('looks at a recent task that left no lesson', async () => {
    const { store, complete, night } = await setUp()
    // No lesson exists here, so the recent task alone has to give the model something to do.
    await store.put(owner, 'task-lessons', { id: 'task:1', taskId: 'task' })
    expect((await night({}))?.status).toBe('unchanged')
    expect(complete.mock.calls[0]?.[1].prompt).toContain('{"taskId":"task","record":"任务：订票')
  })
})

describe('an undo', () => {
  async function shortened() {
    const bench = await setUp()
    const { id } = await bench.learn(GUESS)
    const run = await bench.night({ checks: [check(id, 'rewrite', { content: SHORTER })] })
    return { ...bench, id, run, successor: String(run?.created?.[0]) }
  }

  test('waits for that of a later run that built on it', async () => {
    const { memories, id, run, successor, night, undo, contents } = await shortened()
    // The new wording matters: the first run recorded the fingerprint of the lesson it wrote, and
    // with the old text the next night would skip it as examined.
    await memories.revise(owner, successor, { content: '改日期后再查询' }, { agentId: 'default' })
    const later = await night({ checks: [check(successor, 'correct')] })
    await expect(undo(run)).rejects.toMatchObject({ code: 'OV-MEMORY-409', message: zhCN.memory.consolidationLater })
    await undo(later)
    expect([await undo(run), await contents()]).toEqual([
      { removed: [successor], restored: [id], unverified: [] },
      [GUESS],
    ])
  })

  test('leaves what the user has confirmed', async () => {
    const { memories, run, successor, undo, contents } = await shortened()
    await memories.revise(owner, successor, { reviewState: 'confirmed' })
    // A reviewed successor is not deleted, and as long as it exists the lesson it replaced stays
    // retired. Otherwise both wordings would be live.
    expect([await undo(run), await contents()]).toEqual([{ removed: [], restored: [], unverified: [] }, [SHORTER]])
  })

  test('doesn’t bring back what the user has forgotten since', async () => {
    const { memories, run, successor, undo, contents } = await shortened()
    // The forgotten successor remains as a deleted row, and that row is what keeps its source from
    // coming back.
    await memories.remove(owner, successor, { agentId: 'default' })
    expect([(await undo(run))?.restored, await contents()]).toEqual([[], []])
  })

  test('restores no second copy', async () => {
    const { keep, run, undo, contents } = await shortened()
    // The same text is saved anew while the original is retired, so the undo removes the shorter
    // lesson but finds the original's place taken.
    await keep(GUESS, {}, own)
    expect([(await undo(run))?.restored, await contents()]).toEqual([[], [GUESS]])
  })

  test('changes nothing once the old version is purged', async () => {
    const { memories, run, undo, contents } = await shortened()
    // The cut-off is a minute ahead, so that the version retired just now is purged too. With one
    // retired id recorded and none found, the undo gives up before it deletes the replacement.
    await memories.purgeForgotten(new Date(Date.now() + 60_000))
    expect([await undo(run), await contents()]).toEqual([undefined, [SHORTER]])
  })
})
