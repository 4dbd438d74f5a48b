/** Decisions on the started server. The cards are put into its folder before it starts. */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ActionRecord } from '#chat/actions/types.ts'
import { createStore } from '#core/db/open.ts'
import { DEFAULT_AGENT, DEFAULT_OWNER } from '#core/identity.ts'
import { commandProposal, testActions } from '../actions.ts'
import { Hold, type ProviderRequest } from '../provider.ts'
import type { ServerOptions } from '../server-process.ts'
import { scripted, text, threadRunner, toolCall } from '../threads.ts'
import {
  DATABASES,
  type EventStream,
  model,
  newInstallation,
  newInstallationOn,
  SCENARIO,
  startAndSignIn,
  type User,
} from './user.ts'

/**
 * What a thread shows after its continuation: the user's request, the agent's proposal, the notice
 * that the approval has a result, and the model's reply to that.
 */
const CONTINUED = ['买下它', '等你确认。', expect.stringContaining('审批已有结果'), '没买成。']

// The embedded engine answers so fast that requests hardly overlap: it takes the PostgreSQL server for a real race.
test.for(DATABASES)('racing decisions act once and continue once: %s', SCENARIO, async (database, context) => {
  // One answer for each continuation, taken in order. The approved thread is therefore finished
  // before the denied one begins.
  const provider = await model(['没买成。', '那就不买了。'])
  const options = await newInstallationOn(database, context, provider.env)
  const { approved, denied } = await withCards(options, { approved: 'awaiting_review', denied: 'awaiting_review' })
  const user = await startAndSignIn(options)
  const events = await user.events()

  // The hash ties a decision to the content it was made on. A wrong one is refused and leaves the
  // card undecided, or the approvals that follow would change nothing.
  await expect(decide(user, { ...approved, hash: 'of other content' }, 'approve')).rejects.toThrow('409')
  // `Promise.all` rejects if one request fails, so the seven that come too late must be answered
  // like the first and not with a conflict.
  await Promise.all(Array.from({ length: 8 }, () => decide(user, approved, 'approve')))
  // The continuation runs after the decisions are answered. Without this wait its status could
  // still be open in the next check.
  await events.sees('proactive.message', { threadId: 'approved' })
  // This server has no computer, so the one run fails.
  expect(await decide(user, approved, 'deny')).toMatchObject({ status: 'failed', continuationStatus: 'succeeded' })

  await Promise.all(Array.from({ length: 8 }, () => decide(user, denied, 'deny')))
  await events.sees('proactive.message', { threadId: 'denied' })
  // A contrary decision that comes later is no error: it gets the outcome that already stands.
  expect(await decide(user, denied, 'approve')).toMatchObject({ status: 'denied' })

  // Eighteen accepted decisions leave three changes: two for the approved action, which starts and
  // fails, and one for the denied action, which doesn't start. The array has to match in length,
  // so a second run would show.
  expect(changesIn(events)).toMatchObject([
    { id: approved.id, patch: { status: 'executing' } },
    { id: approved.id, patch: { status: 'failed' } },
    { id: denied.id, patch: { status: 'denied' } },
  ])
  expect(await user.words('approved')).toEqual(CONTINUED)
  // Requests are counted after the stop, when the server can't send another.
  await user.stopServer()
  expect(provider.requests.map(receiptIn)).toMatchObject([
    { actionId: approved.id, status: 'failed' },
    { actionId: denied.id, status: 'denied' },
  ])
})

test('kills before and during the continuation lose nothing and repeat nothing', SCENARIO, async () => {
  const continuing = new Hold()
  // The first answer is held and dies with its server, the second goes to the repeated
  // continuation, and the third to the user's thanks.
  const provider = await model([{ text: [continuing] }, '没买成。', '不客气。'])
  const options = await newInstallation(provider.env)
  const { t: card } = await withCards(options, { t: 'awaiting_review' })

  // A server that starts no turn by itself stands still right between the decision and the continuation.
  const passive = await startAndSignIn({ ...options, env: { ...options.env, TASK_WORKER_ENABLED: 'false' } })
  // The first kill comes here: the action has its outcome, but `continuedAt` is still null, so the
  // agent hasn't been told.
  expect(await decide(passive, card, 'approve')).toMatchObject({ status: 'failed', chat: { continuedAt: null } })
  await passive.server.kill()

  const { server } = await startAndSignIn(options)
  // The request has reached the provider by now, so the second kill falls into the continuation
  // and not before it.
  await continuing.reached
  await server.kill()

  const resuming = await startAndSignIn(options)
  const events = await resuming.events()
  await events.sees('proactive.message', { threadId: 't' })
  // Only the continuation is made up for. An action that ran again would show here as a change to
  // `executing`.
  expect(changesIn(events)).toEqual([])
  // Request 0 was cut off by the kill. Request 1 repeats it and carries the same outcome.
  expect(receiptIn(provider.requests[1])).toMatchObject({ actionId: card.id, status: 'failed' })
  await resuming.server.kill()

  const last = await startAndSignIn(options)
  expect(await last.page('t').say('谢谢')).toBe('finished')
  expect(await last.words('t')).toEqual([...CONTINUED, '谢谢', '不客气。'])
  await last.stopServer()
  // The cut request, its repeat and the reply to the thanks. The last start added none of its own.
  expect(provider.requests).toHaveLength(3)
})

test('an action that a kill caught while it ran is not run again, and the agent is told so', SCENARIO, async () => {
  const provider = await model(['不确定买成了没有。'])
  const options = await newInstallation(provider.env)
  const { t: card } = await withCards(options, { t: 'executing' })
  const user = await startAndSignIn(options)

  await (await user.events()).sees('proactive.message', { threadId: 't' })
  // Nobody can tell whether the action took effect before the kill, so it counts neither as failed
  // nor as open, and an approval doesn't start it again.
  expect(await decide(user, card, 'approve')).toMatchObject({ status: 'outcome_unknown' })
  expect(provider.requests.map(receiptIn)).toMatchObject([{ actionId: card.id, status: 'outcome_unknown' }])
  await user.stopServer()
})

/** Leaves a thread of each name whose turn has proposed an action, and answers the actions. */
async function withCards<Name extends string>(
  { dataDir, env }: ServerOptions,
  threads: Record<Name, 'awaiting_review' | 'executing'>,
) {
  // The folder and the URL are those that the server gets later, so it finds these cards in its
  // own database.
  const store = await createStore({ dataDir: join(dataDir, 'postgres'), databaseUrl: env?.DATABASE_URL })
  const { actions } = testActions(store)
  const { start, threads: stored } = await threadRunner({ store })
  const cards: Record<string, ActionRecord> = {}
  for (const [threadId, status] of Object.entries(threads)) {
    await stored.ensureThread({ id: threadId, owner: DEFAULT_OWNER, agentId: DEFAULT_AGENT })
    // Proposed before the turn is played, since the scripted tool call needs the card's id, both
    // as its own and in its result.
    const card = await actions.propose(DEFAULT_OWNER, commandProposal, { chat: { threadId, runId: 'earlier' } })
    const proposing = toolCall(card.id, { result: { actionId: card.id, status: 'awaiting_review' } })
    await start('买下它', scripted([...proposing, ...text('等你确认。')]), { threadId }).done
    // Claims the card without running it, which is the state that a kill leaves in the middle of a
    // run.
    if (status === 'executing') await store.claim(DEFAULT_OWNER, card.id, status, new Date().toISOString())
    // This is the card as first proposed. For a claimed one the status is out of date, but
    // `decide` needs just the id and the hash.
    cards[threadId] = card
  }
  // The started server opens the same folder, so this process has to let go of it first.
  await store.close()
  return cards as Record<Name, ActionRecord>
}

function decide(user: User, { id, hash }: ActionRecord, decision: 'approve' | 'deny') {
  return user.call<ActionRecord>('POST', `/actions/${id}/decide`, { hash, decision })
}

/** An update without a patch only tells how the continuation stands. */
function changesIn(events: EventStream) {
  return events.of('action.updated').filter(({ patch }) => patch)
}

function receiptIn(request: ProviderRequest | undefined): unknown {
  // Reads the first tool message, where the outcome now stands in place of `awaiting_review`.
  // Without such a message the text is `undefined`, which `JSON.parse` rejects, so the test fails
  // instead of comparing nothing.
  return JSON.parse(String(request?.body.messages.find(({ role }) => role === 'tool')?.content))
}
