/*
 * Publishes to an in-memory event bus and compares what its subscribers have collected. Covered
 * are the entity derived from each event, the growth of versions, replay after a given id, the
 * separation of owners and a listener that throws.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { captureLog } from '../../../test/log.ts'
import { type BusEvent, MemoryEventBus } from './bus.ts'

const feed = { id: 'feed', running: true }

function follow(bus: MemoryEventBus, owner: string, afterId?: number) {
  const events: BusEvent[] = []
  return { events, unsubscribe: bus.subscribe(owner, (event) => events.push(event), afterId) }
}

test('says which entity an event is about', () => {
  const bus = new MemoryEventBus()
  const { events } = follow(bus, 'me')
  bus.publish('me', 'run.started', { threadId: 't', runId: 'r', agentId: 'a' })
  bus.publish('me', 'todos.updated', { threadId: 't', agentId: 'a', todos: [] })
  // An empty id is still the action's own, and must not give way to the thread's.
  bus.publish('me', 'action.updated', { id: '', threadId: 't', agentId: 'a' })
  bus.publish('me', 'command.output', { runId: 'r', agentId: 'a', chunk: '' })
  // With no id or agent in the data, both fall back to `default`.
  bus.publish('me', 'memory.updated', { ids: [] })

  expect(events.map(({ data }) => [data.entity, data.id, data.agentId])).toEqual([
    ['thread', 't', 'a'],
    ['thread', 't', 'a'],
    ['action', '', 'a'],
    ['command', 'r', 'a'],
    ['memory', 'default', 'default'],
  ])
})

test('versions follow the clock, and grow even when it stands still or goes back', () => {
  vi.useFakeTimers({ now: 1 })
  onTestFinished(() => void vi.useRealTimers())
  const bus = new MemoryEventBus()
  const { events } = follow(bus, 'me')
  for (const now of [5, 5, 2]) {
    vi.setSystemTime(now)
    bus.publish('me', 'feed.updated', feed)
  }
  // The clock's milliseconds count a thousandfold: 5 gives 5000. The second 5 can only add one,
  // and so does 2, whose 2000 would be a step back.
  expect(events.map(({ data }) => data.version)).toEqual([5000, 5001, 5002])
})

test("replays an owner's last 200 events, then follows that owner alone until told to stop", () => {
  const bus = new MemoryEventBus()
  for (let n = 0; n < 201; n++) bus.publish('me', 'feed.updated', feed)
  const all = follow(bus, 'me', 0)
  const recent = follow(bus, 'me', 200)
  // Takes id 202, since owners share one count. That is why `recent` goes from 201 to 203.
  bus.publish('you', 'feed.updated', feed)
  bus.publish('me', 'feed.updated', feed)
  recent.unsubscribe()
  bus.publish('me', 'feed.updated', feed)

  // Of 201 events the first is dropped, so replay starts at id 2. The 200 replayed and two live
  // ones make 202.
  expect([all.events[0]?.id, all.events.length]).toEqual([2, 202])
  expect(recent.events.map(({ id }) => id)).toEqual([201, 203])
})

test('a failing listener is logged and holds up no other', () => {
  const { lines } = captureLog()
  const bus = new MemoryEventBus()
  // Subscribed first, so the other listener gets the event only if publishing goes on after the
  // throw.
  bus.subscribe('me', () => {
    throw new Error('no')
  })
  const { events } = follow(bus, 'me')
  bus.publish('me', 'feed.updated', feed)

  expect(events).toHaveLength(1)
  expect(lines()).toMatchObject([{ context: { phase: 'event listener' } }])
})
