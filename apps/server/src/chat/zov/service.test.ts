/*
 * Takes `ZovService` through a panel's life on an empty store: making, choosing, retiring. The
 * decision model is the mock `decide`, which by default scores everything 0 and so keeps the
 * offered order. Tests replace its answer, or act on the thread while it is pending, to reach the
 * refusals and the lost compare-and-swaps. The helpers all work on one owner and thread, so the
 * tests depend on the fresh store that each one gets.
 */
import type { ZovAction, ZovPanel } from '@assistant/domain/zov'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { emptyStore } from '../../../test/database.ts'
import { LocalZovAdapter } from './adapters.ts'
import type { ZovAdapter } from './decision.ts'
import { type PanelRequest, ZovService } from './service.ts'

const turn = { owner: 'ann', threadId: 'thread', runId: 'run' }
/**
 * Same thread, other run: the right to refine a retired panel hangs on the run id.
 */
const nextTurn = { ...turn, runId: 'next' }
const { signal } = new AbortController()
const superseded = { panel: null, error: zhCN.server.supersededByNewer }

/**
 * Each option has a source because a comparison refuses options without one.
 */
const option = (id: string) => ({
  id,
  label: id.toUpperCase(),
  details: [],
  sources: [{ title: 'Shop', url: `https://shop.example/${id}` }],
})
const request: PanelRequest = {
  message: 'Which one?',
  context: 'Shopping',
  title: 'Pick',
  control: 'clarification',
  options: ['a', 'b', 'c'].map(option),
}

const decide = vi.fn<ZovAdapter['decide']>()
let zov: ZovService
beforeEach(async () => {
  // The reset also drops answers that an earlier test had set with `mockResolvedValue`.
  decide.mockReset().mockImplementation((...args) => new LocalZovAdapter().decide(...args))
  zov = new ZovService({ store: await emptyStore(), adapter: { decide }, mode: 'sample' })
})

const create = (changes: Partial<PanelRequest> = {}, at = turn) =>
  zov.createPanel(at, { ...request, ...changes }, signal)

async function show(changes?: Partial<PanelRequest>, at = turn): Promise<ZovPanel> {
  const { panel, error } = await create(changes, at)
  if (!panel) throw new Error(error)
  return panel
}

/**
 * `choice` is spread last so that a test can replace the thread id or version with a wrong one.
 */
function choose({ id, threadId, candidateSetVersion }: ZovPanel, choice: Partial<ZovAction>) {
  return zov.select(turn.owner, turn.threadId, { panelId: id, threadId, candidateSetVersion, ...choice })
}

/**
 * The snapshot is taken and used at once, so this retires whatever panel is current; without one
 * it gives `undefined`.
 */
async function newUserTurn() {
  const snapshot = await zov.headSnapshot(turn.owner, turn.threadId)
  return snapshot && zov.expireIfUnchanged(nextTurn, snapshot)
}

const ids = ({ options }: ZovPanel) => options.map(({ id }) => id).join('')

describe('making a panel', () => {
  // In the first row 1.4 becomes 1 while 1.6 and 2 both become 2, so b and c tie and keep their
  // order ahead of a. In the second, a and b tie at 2; unrounded, b would lead.
  test.each([
    [{ a: 1.4, b: 1.6, c: 2 }, 'bca'],
    [{ a: 1.6, b: 2.2, c: 0 }, 'abc'],
  ])('scores %j rank as whole numbers: %s', async (scores, order) => {
    decide.mockResolvedValue({ control: 'clarification', scores })
    expect(ids(await show())).toBe(order)
  })

  // The second row has the right number of scores but lacks c, so comparing counts alone would let
  // it pass.
  test.each([
    ['clarification', { a: 1, b: 1 }, zhCN.server.zovBadScoreIds],
    ['clarification', { a: 1, b: 1, x: 1 }, zhCN.server.zovBadScoreIds],
    ['clarification', { a: 1, b: 1, c: Number.NaN }, zhCN.server.zovBadScore],
    ['comparison', { a: 1, b: 1, c: 1 }, zhCN.server.zovUnexpectedControl],
  ] as const)('the decision %s %j is refused and the old panel stays', async (control, scores, message) => {
    const old = await show()
    decide.mockResolvedValue({ control, scores })
    await expect(create()).rejects.toThrow(message)
    // Still possible because the failed attempt raised only the head's generation, while a choice
    // is checked against its revision.
    await choose(old, { optionId: 'a' })
  })

  // Without an id, one is derived from the content, so two equal options count as duplicates.
  const nameless = { label: 'Same', details: [], sources: [] }
  test.each<[Partial<PanelRequest>, string]>([
    [{ options: [nameless, nameless] }, zhCN.server.optionCount],
    [{ control: 'comparison', options: [nameless] }, zhCN.server.comparisonSources],
    [{ control: 'comparison', multiple: true }, zhCN.server.multipleNeedsClarification],
  ])('%j is refused', async (changes, message) => {
    await expect(create(changes)).rejects.toThrow(message)
  })

  test('when the agent is to answer itself, no panel is left', async () => {
    await show()
    decide.mockResolvedValue({ control: 'agent', scores: {} })
    expect(await create()).toEqual({ panel: null })
    expect(await zov.headSnapshot(turn.owner, turn.threadId)).toBeUndefined()
  })

  // Each event changes a field that the commit compares: a newer panel or user turn moves the
  // generation, a click sets `selectedId`.
  test.each<[string, (old: ZovPanel) => Promise<unknown>]>([
    ['a newer panel', () => show()],
    ['a new user turn', () => newUserTurn()],
    ['a click on the old panel', (old) => choose(old, { optionId: 'a' })],
  ])('%s during the decision wins', async (_, meanwhile) => {
    const old = await show()
    // Only once, so that the `show()` inside `meanwhile` gets the default answer instead of
    // starting another panel in turn.
    decide.mockImplementationOnce(async (...args) => {
      await meanwhile(old)
      return new LocalZovAdapter().decide(...args)
    })
    expect(await create()).toEqual(superseded)
  })

  test('a refinement ranks all candidates again and keeps the previous choice in view', async () => {
    const first = await show({ control: 'comparison', options: [...'abcde'].map(option) })
    expect(ids(first)).toBe('abc')
    await choose(first, { optionId: 'a' })

    // The ranking is e, c, d, a, b, since c and d tie at 2. The shortlist would be e, c, d, but
    // the earlier choice a takes the last place. That d and e can return shows that all five
    // candidates were stored, not just the three displayed.
    decide.mockResolvedValue({ control: 'comparison', scores: { a: 1, b: 0, c: 2, d: 2, e: 3 } })
    const refined = await show({ control: 'comparison', options: [], refinementPanelId: first.id })
    expect([ids(refined), refined.preferredId]).toEqual(['eca', 'a'])
    // The request has no `userMessage`, so the agent's message stands in for it.
    expect(decide.mock.lastCall?.[0]).toMatchObject({ userMessage: request.message, selectedId: 'a' })
  })
})

describe('choosing', () => {
  // The third row clicks c before a, yet the sentence names them in the panel's order.
  test.each<[boolean, Partial<ZovAction>, string]>([
    [false, { optionId: 'b' }, 'I choose “B” from clarification choices. Continue with that preference.'],
    [true, { optionIds: ['c'] }, 'I choose “C” from clarification choices. Continue with that preference.'],
    [true, { optionIds: ['c', 'a'] }, 'I choose “A”, “C” from clarification choices. Continue with those preferences.'],
    [true, { dismiss: true }, zhCN.chat.choiceDismissed],
  ])('multiple %s, %j: may be repeated, but not changed', async (multiple, choice, continuation) => {
    const panel = await show({ multiple })
    const answer = { continuation, panel: { ...panel, selectedId: choice.optionId } }
    expect(await choose(panel, choice)).toEqual(answer)
    // The ids are sorted before they are recorded, so the reversed order counts as the same
    // choice.
    expect(await choose(panel, { ...choice, optionIds: choice.optionIds?.toReversed() })).toEqual(answer)
    const other = multiple ? { optionIds: ['a'] } : { optionId: 'a' }
    await expect(choose(panel, other)).rejects.toThrow(zhCN.server.alreadySelected)
  })

  // A choice must come in the form the panel takes: `optionId` for a single one, `optionIds` for a
  // multiple one, and a dismissal only for a clarification.
  test.each<[Partial<PanelRequest>, Partial<ZovAction>, string]>([
    [{}, { optionId: 'a', threadId: 'other' }, zhCN.server.otherConversation],
    [{}, { optionId: 'a', candidateSetVersion: 9 }, zhCN.server.choiceOutdated],
    [{}, { optionId: 'x' }, zhCN.server.optionUnavailable],
    [{}, { optionIds: ['a'] }, zhCN.server.optionUnavailable],
    [{ multiple: true }, { optionId: 'a' }, zhCN.server.optionUnavailable],
    [{ control: 'comparison' }, { dismiss: true }, zhCN.server.optionUnavailable],
  ])('a panel %j refuses %j', async (changes, choice, message) => {
    await expect(choose(await show(changes), choice)).rejects.toThrow(message)
  })

  // The second click on a succeeds because the head already holds its value, whether it sees that
  // on reading or after losing the swap.
  test('of racing clicks, those for the winning option succeed', async () => {
    const panel = await show()
    const clicks = await Promise.allSettled(['a', 'b', 'a'].map((optionId) => choose(panel, { optionId })))
    expect(clicks.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled'])
  })
})

describe('retiring', () => {
  test('a retired panel takes no choice, and only the turn that retired it may refine it', async () => {
    const panel = await show({ multiple: true })
    expect(await newUserTurn()).toBe(true)
    await expect(choose(panel, { optionIds: ['a'] })).rejects.toThrow(zhCN.server.choicesReplaced)

    const refinement = { options: [], refinementPanelId: panel.id }
    // The retirement recorded the run `next`, so `later` has no right to the panel.
    await expect(create(refinement, { ...turn, runId: 'later' })).rejects.toThrow(zhCN.server.choicesUnavailable)
    // `multiple` comes from the stored panel; the refinement doesn't ask for it.
    expect(await show(refinement, nextTurn)).toMatchObject({ multiple: true, options: panel.options })
    // The commit of the refined panel cleared the retired ids, so the same turn can't refine the
    // old one twice.
    await expect(create(refinement, nextTurn)).rejects.toThrow(zhCN.server.choicesUnavailable)
  })

  test('a panel that was chosen from since the snapshot is left alone', async () => {
    const panel = await show()
    const snapshot = await zov.headSnapshot(turn.owner, turn.threadId)
    await choose(panel, { optionId: 'a' })
    // The snapshot expects no choice, but the head now holds a, so the swap fails and the panel
    // stays current.
    expect(snapshot && (await zov.expireIfUnchanged(nextTurn, snapshot))).toBe(false)
  })
})
