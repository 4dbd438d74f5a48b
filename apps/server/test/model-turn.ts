/*
 * Runs one turn of the model loop with defaults filled in, so that a test names only what it
 * changes. Options and run input are spread over their defaults one level deep, so an override
 * such as `native` replaces the whole object. Events land in an array that the caller may pass in,
 * to watch them while the turn still runs.
 */
import type { AgentEvent, RunInput } from '#chat/engine/agent.ts'
import { type LoopOptions, modelLoopAgent } from '#chat/engine/model-loop/index.ts'
import type { ToolDefinition } from '#chat/engine/tool.ts'

export const PICTURE = { type: 'image', source: { type: 'data', value: 'cGl4ZWxz', mimeType: 'image/jpeg' } } as const

export function tool(name: string, execute: (args: unknown) => unknown = () => 'ok'): ToolDefinition {
  // The async wrapper turns a throw in a synchronous `execute` into a rejection.
  return { name, description: name, parameters: { type: 'object' }, execute: async (args) => execute(args) }
}

export const LOOP_DEFAULTS: Omit<LoopOptions, 'model'> = {
  prompt: 'Be kind.',
  tools: [],
  maxSteps: 10,
  shouldContinue: () => true,
  onUsage() {},
  native: { owner: 'ann', agentId: 'default', confirm: () => Promise.reject(new Error('Not expected in this test')) },
}

/** Runs one turn of the model loop to its end, which is `failure` when it rejects. */
export async function modelTurn(
  options: Pick<LoopOptions, 'model'> & Partial<LoopOptions>,
  input: Partial<RunInput> = {},
  signal = new AbortController().signal,
  events: AgentEvent[] = [],
): Promise<{ events: AgentEvent[]; failure: unknown }> {
  const agent = modelLoopAgent({ ...LOOP_DEFAULTS, ...options })
  const messages = [{ id: 'u1', role: 'user', content: 'Hello' } as const]
  const defaults = { threadId: 't1', runId: 'r1', messages, tools: [], context: [], state: {}, forwardedProps: {} }
  // Caught here, so the events sent before a failure still reach the test.
  const failure = await agent
    .run({ ...defaults, ...input }, { signal, emit: (event) => events.push(event) })
    .catch((error: unknown) => error)
  return { events, failure }
}
