import { randomUUID } from 'node:crypto'
import type { Kind, Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Threads } from '../threads/store.ts'
import { mainThreadSetting } from './profile.ts'

/** The kind of the records that name each agent's main thread. */
export const CONVERSATION_SETTINGS: Kind<{ id: string; threadId: string; existing: boolean }> = 'conversation-settings'

export interface MainThreadServices {
  store: Pick<Store, 'insertIfAbsent' | 'get'>
  threads: Pick<Threads, 'ensureThread' | 'updateThread'>
}

/**
 * The id of the conversation that the window opens for an agent: the same for as long as the agent lives, also when
 * the thread was deleted and has to be made again. It comes out of the archive, where nothing unasked would be told.
 * Call it inside `Agents.holding`.
 */
export async function mainThread(services: MainThreadServices, owner: string, agentId: string): Promise<string> {
  const { store, threads } = services
  const fresh = { id: mainThreadSetting(agentId), threadId: randomUUID(), existing: false }
  try {
    const setting =
      (await store.insertIfAbsent(owner, CONVERSATION_SETTINGS, fresh)) ??
      (await store.get(owner, CONVERSATION_SETTINGS, fresh.id))
    if (setting) {
      const { id, archived } = await threads.ensureThread({ id: setting.threadId, owner, agentId })
      if (archived) await threads.updateThread(owner, id, { archived: false })
      return id
    }
  } catch (error) {
    if (error instanceof AppError) throw error
    backgroundFailure('main thread', error)
  }
  throw new AppError(zhCN.threads.mainUnavailable, 503, 'THREAD')
}
