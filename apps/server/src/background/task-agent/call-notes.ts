/**
 * What a task has done with the tools that it shares with the chat. Each of its runs begins a new conversation, and
 * without these notes the next one would open the same ticket again.
 */
import { resultText } from '#chat/engine/model-loop/index.ts'
import type { ToolDefinition } from '#chat/engine/tool.ts'
import { READING_TOOLS } from '#chat/engine/tool-registry.ts'
import { isPartList, textOf } from '#chat/messages/content.ts'
import { redactText } from '#core/log/index.ts'
import { isRecord } from '#core/util/json.ts'
import { head, messageOf } from '#core/util/text.ts'
import type { CallNote } from '../tasks/types.ts'
import type { AgentRun } from './agent-run.ts'

const MAX_NOTES = 50
const MAX_EXCERPT = 300

/**
 * Notes each call before it acts, and its answer afterwards. A note without one may be of a call that has acted. One that
 * only reads waits for the notes of those before it in its step: a file is written before it is read.
 */
export function notingCalls(run: AgentRun): (tool: ToolDefinition) => ToolDefinition {
  let notes = run.task.state.calls ?? []
  const save = () => run.inTurn(() => run.saveState({ calls: notes }))
  const noted = async () => {}
  const excerpt = (value: unknown) =>
    run.excerpt(redactText(isPartList(value) ? textOf(value, '\n') : resultText(value)), MAX_EXCERPT)

  return (tool) => {
    if (READING_TOOLS.has(tool.name)) {
      return { ...tool, execute: (args) => run.inTurn(noted).then(() => tool.execute(args)) }
    }
    return {
      ...tool,
      async execute(args) {
        const note: CallNote = { tool: calledTool(tool.name, args), arguments: excerpt(args) }
        notes = withRoom([...notes, note])
        await save()
        try {
          const answer = await tool.execute(args)
          note.answer = excerpt(answer)
          return answer
        } catch (error) {
          note.answer = excerpt({ error: messageOf(error) })
          throw error
        } finally {
          await save()
        }
      },
    }
  }
}

/** The tools of most services are called through one of ours. */
function calledTool(name: string, args: unknown): string {
  return name === 'call_tool' && isRecord(args) ? `${name} ${args.service} ${args.tool}` : name
}

/**
 * The tool with the most notes gives way: sixty look-ups must not push out the one ticket that was opened. Its oldest
 * note that is left says so, or the next run would write to the first ten customers again.
 */
function withRoom(notes: CallNote[]): CallNote[] {
  if (notes.length <= MAX_NOTES) return notes
  const byTool = [...Map.groupBy(notes, ({ tool }) => tool).values()]
  const [gone, oldest] = byTool.reduce((longest, list) => (list.length > longest.length ? list : longest))
  if (oldest) oldest.lost = (gone?.lost ?? 0) + 1
  return notes.filter((note) => note !== gone)
}

/** A call that had to be approved was only answered that it waits. Its receipt says what has become of it. */
export function withReceipt(notes: CallNote[] | undefined, actionId: string, receipt: string): CallNote[] | undefined {
  const answer = head(receipt, MAX_EXCERPT)
  return notes?.map((note) => (note.answer?.includes(actionId) ? { ...note, answer } : note))
}

/** The note as the next run reads it. */
export function noteInWords({ lost, ...note }: CallNote) {
  return lost ? { earlier: `更早还有 ${lost} 次没有留下记录，先查清做过哪些。`, ...note } : note
}
