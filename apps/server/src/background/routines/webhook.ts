import { Hono, type MiddlewareHandler } from 'hono'
import { AppError } from '#core/errors.ts'
import { jsonBody } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import { backgroundFailure, log } from '#core/log/index.ts'
import type { Secrets } from '#core/secrets/secrets.ts'
import { webhookSecret } from '#core/secrets/webhook-secret.ts'
import { sameSecret } from '#core/util/hash.ts'
import { isRecord } from '#core/util/json.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'

interface WebhookRoutine {
  id: string
  owner: string
  enabled: boolean
}

interface WebhookRoutesOptions<Routine> {
  secrets: Pick<Secrets, 'get'>
  routines: {
    findWebhook(id: string): Promise<Routine | undefined>
    addEvent(routine: Routine, payload: string): Promise<{ id: string }>
  }
  /** Starts a run for the routine's recorded events, unless one is going on. Never fails. */
  agent: { wakeWebhook(owner: string, routineId: string): Promise<void> }
}

export function webhookUrl(publicUrl: string, routineId: string): string {
  return `${publicUrl.replace(/\/$/, '')}/hooks/routines/${encodeURIComponent(routineId)}`
}

/**
 * Mounted at "/hooks", where other systems call a routine with its key. A caller without the key gets one answer,
 * whatever the routine and the body: it can't learn which routines exist.
 */
export function webhookRoutes<Routine extends WebhookRoutine>(options: WebhookRoutesOptions<Routine>): Hono<AppEnv> {
  const { secrets, routines, agent } = options

  return new Hono<AppEnv>().post('/routines/:id', logAnswer, async (c) => {
    const routine = await routines.findWebhook(c.req.param('id'))
    if (!routine || !(await bearsKey(c.req.header('Authorization'), routine, secrets))) {
      throw new AppError(zhCN.routines.hookRefused, 401)
    }
    const body = await jsonBody(c)
    if (!routine.enabled) throw new AppError(zhCN.routines.hookPaused, 409, 'ROUTINE')

    const event = await routines.addEvent(routine, payloadOf(body))
    await agent.wakeWebhook(routine.owner, routine.id)
    return c.json({ runId: event.id })
  })
}

const logAnswer: MiddlewareHandler = async (c, next) => {
  const started = performance.now()
  await next()
  log('info', 'hook', { status: c.res.status, ms: Math.round(performance.now() - started) })
}

/** A stored key that can't be read matches nothing: an error of its own would give the routine away. */
async function bearsKey(authorization: string | undefined, routine: WebhookRoutine, secrets: Pick<Secrets, 'get'>) {
  const presented = authorization?.match(/^Bearer (.+)$/)?.[1]
  if (!presented) return false
  try {
    const key = await secrets.get(routine.owner, webhookSecret(routine.id))
    return key !== undefined && sameSecret(presented, key)
  } catch (error) {
    backgroundFailure('webhook key', error)
    return false
  }
}

function payloadOf(body: unknown): string {
  const context = isRecord(body) && 'context' in body ? body.context : body
  return typeof context === 'string' ? context : JSON.stringify(context)
}
