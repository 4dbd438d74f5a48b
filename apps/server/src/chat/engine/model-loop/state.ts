/** The state that a page shares with the model: shown in the system prompt, changed through two tools. */
import { EventType } from '@ag-ui/core'
import { z } from 'zod'
import { messageOf } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { RunContext } from '../agent.ts'
import { applyStatePatch } from '../state-patch.ts'
import { defineTool, type ToolDefinition } from '../tool.ts'

const texts = zhCN.tasks.state
/** How much of a prompt a state may take. Being indented, it is then also shallow enough for a request's body. */
const MAX_STATE_CHARS = 50_000

const snapshotArguments = z.object({ snapshot: z.unknown().optional().describe(texts.snapshotArg) })
const operation = z.object({
  op: z.enum(['add', 'replace', 'remove']).describe(texts.op),
  path: z.string().describe(texts.path),
  value: z.unknown().optional().describe(texts.value),
})
const deltaArguments = z.object({ delta: z.array(operation).describe(texts.deltaArg) })

export function stateSection(state: unknown): string {
  const empty = state === undefined || state === null || (typeof state === 'object' && Object.keys(state).length === 0)
  return empty ? '' : zhCN.tasks.stateSection(JSON.stringify(state, null, 2))
}

/** They keep a copy of the state, so that a patch that doesn't apply goes back to the model and never to the page. */
export function stateTools(initial: unknown, emit?: RunContext['emit']): ToolDefinition[] {
  let state: unknown = initial ?? {}
  // A page sends the state back with every later turn, and no summary makes it smaller.
  const outgrows = (next: unknown) => stateSection(next).length > Math.max(MAX_STATE_CHARS, stateSection(state).length)
  const tooLarge = { success: false, error: zhCN.models.stateTooLarge }
  return [
    defineTool({
      name: 'AGUISendStateSnapshot',
      description: texts.snapshot,
      parameters: snapshotArguments,
      execute({ snapshot }) {
        if (outgrows(snapshot)) return tooLarge
        state = snapshot ?? {}
        emit?.({ type: EventType.STATE_SNAPSHOT, snapshot: state })
        return { success: true, snapshot: state }
      },
    }),
    defineTool({
      name: 'AGUISendStateDelta',
      description: texts.delta,
      parameters: deltaArguments,
      execute({ delta }) {
        try {
          const patched = applyStatePatch(state, delta)
          if (outgrows(patched)) return tooLarge
          state = patched
        } catch (error) {
          return { success: false, error: zhCN.models.badStatePatch(messageOf(error).split('\n')[0] ?? '') }
        }
        const operations = delta.map(({ op, path, value }) => (op === 'remove' ? { op, path } : { op, path, value }))
        emit?.({ type: EventType.STATE_DELTA, delta: operations })
        return { success: true, delta }
      },
    }),
  ]
}
