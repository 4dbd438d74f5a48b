/** The orderly end of the server, and the deadline after which the process ends without one. */
import { once } from 'node:events'
import type { Server } from 'node:http'
import { type Log, stackOf } from '../log.ts'
import type { BackendHandle } from './host.ts'

const GRACE_MS = 3000
const DEADLINE_MS = 20_000

type Stoppable = Pick<BackendHandle, 'server' | 'agent' | 'lock'> & { db: Pick<BackendHandle['db'], 'close'> }

export interface ShutdownOptions {
  /** Gets 1 when a step failed or the time ran out, else 0. */
  exit(code: number): void
  log: Log
  graceMs?: number
  deadlineMs?: number
}

/** The first call of the function starts the shut-down, and later ones join it. It never fails. */
export function createShutdown(options: ShutdownOptions): (backend: Promise<Stoppable>) => Promise<void> {
  const { exit, log, graceMs = GRACE_MS, deadlineMs = DEADLINE_MS } = options
  let running: Promise<void> | undefined

  async function shutDown(backend: Promise<Stoppable>): Promise<void> {
    const deadline = setTimeout(() => {
      log(`关闭超过 ${deadlineMs}ms 还没完成,强制退出`)
      exit(1)
    }, deadlineMs)
    const started = await backend.catch(() => undefined)
    const clean = !started || (await stopBackend(started))
    if (clean) log('后端已关闭')
    clearTimeout(deadline)
    exit(clean ? 0 : 1)
  }

  /** Takes every step, and tells whether all went well. */
  async function stopBackend({ server, agent, db, lock }: Stoppable): Promise<boolean> {
    await closeListener(server)
    const stopped = await succeeds('停后台任务出错', () => agent.stop())
    const closed = await succeeds('关数据库出错', () => db.close().finally(() => lock.release()))
    return stopped && closed
  }

  async function closeListener(server: Server): Promise<void> {
    const grace = setTimeout(() => {
      log(`${graceMs}ms 后还有连接没断(事件流),全部断开`)
      server.closeAllConnections()
    }, graceMs)
    await once(server.close(), 'close')
    clearTimeout(grace)
  }

  async function succeeds(complaint: string, step: () => Promise<void>): Promise<boolean> {
    try {
      await step()
      return true
    } catch (error) {
      log(`${complaint}:${stackOf(error)}`)
      return false
    }
  }

  return (backend) => {
    running ??= shutDown(backend)
    return running
  }
}
