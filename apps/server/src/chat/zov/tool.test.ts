/*
 * Runs the choice tool against a real `ZovService` on an empty store, and checks what each mode
 * lets through and what the agent is told otherwise. A test builds its service and tool with
 * `setUp`, notes evidence on the service where the case needs some, then calls `present` with the
 * default kettle arguments plus its own changes. Services made in the same test share one store,
 * so a second one can find a panel that the first has saved.
 */
import type { ZovPanel } from '@assistant/domain/zov'
import { zovToolResultSchema } from '@assistant/domain/zov'
import { beforeEach, expect, test } from 'vitest'
import type { Store } from '#core/db/store.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { emptyStore } from '../../../test/database.ts'
import { LocalZovAdapter } from './adapters.ts'
import type { ZovAdapter } from './decision.ts'
import { ZovService } from './service.ts'
import { presentChoicesTool } from './tool.ts'

const turn = { owner: 'ann', threadId: 'thread', runId: 'run' }
const url = 'https://shop.example/kettle'
/**
 * Label, title and detail have to turn up in the page text that a live test notes, so change them
 * together with it.
 */
const kettle = { label: 'Steel kettle', details: ['1.5 L, 199 元'], sources: [{ title: 'Kettle shop', url }] }

let store: Store
beforeEach(async () => {
  store = await emptyStore()
})

/**
 * The mode and the adapter are set apart from each other: a live service still decides with the
 * local adapter here, and only the tool's evidence checks differ.
 */
function setUp(mode: ZovPanel['mode'], adapter: ZovAdapter = new LocalZovAdapter()) {
  const zov = new ZovService({ store, adapter, mode })
  const stop = new AbortController()
  const tool = presentChoicesTool(zov, { ...turn, signal: stop.signal })
  const args = { message: 'Which?', context: 'Kettles', title: 'Pick', control: 'comparison', options: [kettle] }
  // Changes replace whole fields, so a test that passes `options` drops the default kettle.
  // Parsing makes a result of the wrong shape fail the test too.
  const present = async (changes: object = {}) => zovToolResultSchema.parse(await tool.execute({ ...args, ...changes }))
  return { zov, stop, present }
}

test('local mode shows a clarification and refuses a comparison and an empty panel', async () => {
  const { present } = setUp('local')
  expect((await present({ control: 'clarification' })).panel).toMatchObject({ mode: 'local', options: [kettle] })
  // Neither option has details or sources, which the tool's parameters fill in with empty lists.
  const bare = { control: 'clarification', options: [{ label: 'Steel' }, { label: 'Glass' }] }
  expect((await present(bare)).panel?.options).toHaveLength(2)
  expect(await present()).toEqual({ panel: null, error: zhCN.server.comparisonNeedsZov })
  expect((await present({ control: 'clarification', options: [] })).error).toBe(zhCN.server.choicesNeedOption)
})

test.each([
  [{}, undefined],
  [{ sources: [{ title: 'Kettle shop', url: `${url}/` }] }, zhCN.server.readSourceFirst(`${url}/`)],
  [{ sources: [{ title: 'Test winner', url }] }, zhCN.server.sourceTitleMissing(url)],
  [{ label: 'Glass kettle' }, zhCN.server.labelMissing('Glass kettle')],
  [{ details: [] }, zhCN.server.detailNeeded(kettle.label)],
  [{ details: ['1.5 L', '9 元 off'] }, zhCN.server.detailMissing(kettle.label)],
])('a live comparison quotes the pages that were read: %j', async (changes, error) => {
  const { zov, present } = setUp('live')
  // Once line breaks, tabs and capitals are evened out this reads `kettle shop steel kettle: 1.5
  // l, 199 元`, so the unchanged kettle passes. Each failing row changes one thing: an address with
  // a slash at the end counts as another page, and `9 元 off` fails although `9 元` is there.
  await zov.noteEvidence(turn, 'web', url, 'KETTLE SHOP\nsteel\n  kettle: 1.5 L,\t199 元')
  expect((await present({ options: [{ ...kettle, ...changes }] })).error).toBe(error)
})

test('what another turn has read does not count', async () => {
  const { zov, present } = setUp('live')
  const aboutMail = { control: 'clarification', mailThreadId: 'mail' }
  // This text holds every word of the kettle, so only the different `runId` can make the
  // comparison fail.
  await zov.noteEvidence({ ...turn, runId: 'earlier' }, 'web', url, JSON.stringify(kettle))
  await zov.noteEvidence({ ...turn, runId: 'earlier' }, 'mail', 'mail')
  expect((await present()).error).toBe(zhCN.server.readSourceFirst(url))
  expect((await present(aboutMail)).error).toBe(zhCN.server.readMailFirst)

  // The same mail thread, now noted for the present run, is enough for the same call to pass.
  await zov.noteEvidence(turn, 'mail', 'mail')
  expect((await present(aboutMail)).panel).not.toBeNull()
})

test('live mode does not refine a comparison that was made without its checks', async () => {
  // Sample mode skips the evidence checks, so this panel exists without any page having been read.
  const { panel } = await setUp('sample').present()
  // Empty options are accepted only along with a panel to refine. Without an id the error would be
  // a different one, so this also proves that the first panel was made.
  const refined = await setUp('live').present({ options: [], refinementPanelId: panel?.id })
  expect(refined).toEqual({ panel: null, error: zhCN.server.choicesUnavailable })
})

test('a technical failure is replaced, and a stopped turn gets no result and leaves no panel', async () => {
  // Exactly 300 characters is the shortest message that gets replaced.
  const failing = setUp('sample', { decide: () => Promise.reject(new Error('x'.repeat(300))) })
  expect(await failing.present()).toEqual({ panel: null, error: zhCN.server.choicesFailed })

  const { zov, stop, present } = setUp('sample', {
    // Aborts after the decision is made but before the service gets it, the last moment at which a
    // panel could still be saved by mistake.
    async decide(...args) {
      const decision = await new LocalZovAdapter().decide(...args)
      stop.abort('stopped')
      return decision
    },
  })
  // The abort reason itself is thrown, here a plain string and not an `Error`.
  await expect(present()).rejects.toBe('stopped')
  expect(await zov.headSnapshot(turn.owner, turn.threadId)).toBeUndefined()
})
