import type { Threads } from '#chat/threads/store.ts'
import { Continuations, type ContinuationsOptions } from '#chat/triggers/continuations.ts'
import type { Store } from '#core/db/store.ts'
import { CONNECTION_CARDS, type ConnectionCard, markResumed } from './types.ts'

interface ConnectionResumesOptions extends Pick<ContinuationsOptions, 'runner'> {
  store: Pick<Store, 'scan' | 'get' | 'compareAndSwap'>
  connections: { onChanged(listener: () => void): void }
  threads: Pick<Threads, 'getThread'>
  /** Runs a turn in the card's thread, which awaits `claim` when it starts and doesn't go on when that fails. */
  resume(card: ConnectionCard, claim: () => Promise<void>): Promise<void>
  /** `false` while the task still runs and hasn't seen the connection: it is asked again later. */
  resumeTask(card: ConnectionCard): Promise<boolean>
}

/** Continues the work of every card that has been connected, once. */
export function connectionResumes(options: ConnectionResumesOptions): Continuations {
  const { store, connections, runner, resumeTask } = options
  const turns = new Continuations({
    runner,
    phase: 'connection resume',
    async due() {
      const due = (await store.scan(CONNECTION_CARDS)).map(({ value }) => value).filter(isDue)
      return due.map((card) => {
        if (card.taskId) return { run: async () => void ((await resumeTask(card)) && (await markResumed(store, card))) }
        const { owner, threadId: id } = card
        return { ...(id && { thread: { owner, id } }), run: (begun) => resumeChat(options, card, begun) }
      })
    },
  })
  connections.onChanged(() => turns.kick())
  return turns
}

async function resumeChat(
  { store, threads, resume }: ConnectionResumesOptions,
  { owner, id, threadId }: ConnectionCard,
  begun: () => void,
): Promise<void> {
  // The scan is as old as the turns that were resumed since.
  const card = await store.get(owner, CONNECTION_CARDS, id)
  if (!card || !isDue(card) || !threadId) return

  const thread = threads.getThread(owner, threadId)
  if (!thread || thread.archived || thread.agentId !== card.agentId) return void (await markResumed(store, card))
  await resume(card, async () => {
    if (!(await markResumed(store, card))) throw new Error('这次连接的原任务已取消或已经恢复。')
    begun()
  })
}

function isDue({ state, resumed }: ConnectionCard): boolean {
  return state === 'connected' && !resumed
}
