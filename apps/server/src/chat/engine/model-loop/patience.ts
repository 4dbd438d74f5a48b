/** Work in the background can outwait some bad minutes of its provider. */
import { setTimeout as sleep } from 'node:timers/promises'
import { mayPass } from '@assistant/domain/model-errors'
import { log } from '#core/log/index.ts'
import type { AgentEvent, RunContext } from '../agent.ts'
import { modelFailure } from './failure.ts'

export const BACKGROUND_WAITS_MS: readonly number[] = [5_000, 30_000, 120_000, 300_000]

/** Asks again after each of the waits, as long as what fails may pass by itself. `signal` ends a wait with its reason. */
export async function patiently<Answer>(
  waitsMs: readonly number[],
  signal: AbortSignal | undefined,
  ask: () => Promise<Answer>,
): Promise<Answer> {
  for (const waitMs of waitsMs) {
    try {
      return await ask()
    } catch (error) {
      signal?.throwIfAborted()
      const { category } = modelFailure(error)
      if (!mayPass(category)) throw error
      log('warn', 'model will be asked again', { category, waitMs })
      await sleep(waitMs, undefined, { signal }).catch(() => signal?.throwIfAborted())
    }
  }
  return ask()
}

/** The same for an answer that is emitted. It is heard once it has ended, so that none is heard that was given up. */
export async function patientlyHeard<Answer>(
  waitsMs: readonly number[],
  { signal, emit }: RunContext,
  ask: (emit: RunContext['emit']) => Promise<Answer>,
): Promise<Answer> {
  if (waitsMs.length === 0) return ask(emit)
  let heard: AgentEvent[] = []
  try {
    return await patiently(waitsMs, signal, () => {
      heard = []
      return ask((event) => heard.push(event))
    })
  } finally {
    for (const event of heard) emit(event)
  }
}
