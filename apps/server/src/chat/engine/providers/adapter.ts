/**
 * From a resolved model to a client of its provider.
 *
 * The provider packages are called directly. The SDK's own `streamText` would validate the whole history anew at every
 * step, download pictures from wherever a message points, and print the provider's errors.
 */
import { AsyncLocalStorage } from 'node:async_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { APICallError } from '@ai-sdk/provider'
import { MODEL_MAX_RETRIES } from '#core/config.ts'
import type { ModelCallMeter } from '#core/usage/meter.ts'
import type { ProviderProfile, ResolvedModel } from '../../models/profile.ts'
import { modelFailure } from '../model-loop/failure.ts'
import { sendForEvents } from './event-stream.ts'
import type { Adapter, Connection } from './provider.ts'

const DEFAULT_BASE_URLS = {
  'openai-compatible': 'https://api.openai.com/v1',
  anthropic: 'https://api.anthropic.com',
  gemini: 'https://generativelanguage.googleapis.com/',
}

const FIRST_RETRY_MS = 500
/** Waiting longer than this, a turn would seem to hang. */
const LONGEST_RETRY_MS = 30_000

interface AdapterOptions {
  meter?: Pick<ModelCallMeter, 'wrapFetch'>
  /** Tells a gateway which calls belong together. */
  sessionId?: string
}

/** A call that is refused for the moment, or doesn't get through, is tried again; an answer that has begun is not. */
export async function adapter(model: ResolvedModel, { meter, sessionId }: AdapterOptions = {}): Promise<Adapter> {
  if (model.service === 'codex') throw new Error('Codex 使用原生执行链。')
  const provider = await clientFor(model.profile, model.apiKey)
  const unmetered = model.fetchFor?.(sessionId ?? model.sessionId) ?? fetch
  const send = meter?.wrapFetch(unmetered) ?? unmetered
  return {
    textGap: provider.textGap,
    doStream: (call) =>
      withRetries(() => sender.run(sendForEvents(send), () => provider.doStream(call)), call.abortSignal),
    doGenerate: (call) => withRetries(() => sender.run(send, () => provider.doGenerate(call)), call.abortSignal),
  }
}

/** By profile id. Making a client builds its schemas, which a turn's first word would wait for each time. */
const clients = new Map<string, { settings: string; client: Adapter }>()
/** Many runs share a client, and each sends through its own meter and gateway session. */
const sender = new AsyncLocalStorage<typeof fetch>()

async function clientFor(profile: ProviderProfile, apiKey: string): Promise<Adapter> {
  const settings = JSON.stringify([profile, apiKey])
  const kept = clients.get(profile.id)
  if (kept?.settings === settings) return kept.client

  const baseURL = (profile.baseUrl ?? DEFAULT_BASE_URLS[profile.kind]).replace(/\/+$/, '')
  const client = await providerOf(profile, { baseURL, apiKey, fetch: sendForTheCaller })
  clients.set(profile.id, { settings, client })
  return client
}

async function sendForTheCaller(...request: Parameters<typeof fetch>): Promise<Response> {
  const send = sender.getStore()
  if (!send) throw new Error('A model client sent a request outside a call')
  return send(...request)
}

/** Loaded at first use: each package would add some 20 ms to the server's start, and most people need one. */
async function providerOf(profile: ProviderProfile, connection: Connection): Promise<Adapter> {
  switch (profile.kind) {
    case 'anthropic':
      return (await import('./anthropic.ts')).anthropicAdapter(profile, connection)
    case 'gemini':
      return (await import('./gemini.ts')).geminiAdapter(profile, connection)
    case 'openai-compatible':
      return profile.chatCompletions
        ? (await import('./chat-completions.ts')).chatCompletionsAdapter(profile, connection)
        : (await import('./responses.ts')).responsesAdapter(profile, connection)
  }
}

async function withRetries<Result>(call: () => PromiseLike<Result>, signal: AbortSignal | undefined): Promise<Result> {
  for (let retries = 0; ; retries++) {
    try {
      return await call()
    } catch (error) {
      if (retries === MODEL_MAX_RETRIES || !APICallError.isInstance(error) || !error.isRetryable) throw error
      // An empty account may come as a rate limit.
      if (modelFailure(error).category === 'auth') throw error
      const askedMs = Number.parseFloat(error.responseHeaders?.['retry-after'] ?? '') * 1000
      const waitMs = askedMs >= 0 ? Math.min(askedMs, LONGEST_RETRY_MS) : FIRST_RETRY_MS * 2 ** retries
      await sleep(waitMs, undefined, { signal })
    }
  }
}
