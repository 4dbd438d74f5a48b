/** The to-do list that the model keeps for a thread, and that the page shows beside the conversation. */
import { z } from 'zod'
import type { EventBus } from '#core/events/bus.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { defineTool, type ToolDefinition } from '../engine/tool.ts'
import type { Threads } from './store.ts'
import type { Todo } from './types.ts'

type TodoLists = Pick<Threads, 'setTodos'>

interface TodoContext {
  owner: string
  threadId: string
  agentId: string
  todos: TodoLists
  events: Pick<EventBus, 'publish'>
}

const todoSchema = z.object({
  content: z.string().trim().min(1).max(300),
  status: z.enum(['pending', 'in_progress', 'completed']),
})
const parameters = z.object({ todos: z.array(todoSchema).max(50) })

export function todoTools({ owner, threadId, agentId, todos: lists, events }: TodoContext): ToolDefinition[] {
  async function write(todos: Todo[]) {
    if (todos.filter(({ status }) => status === 'in_progress').length > 1) {
      return { error: zhCN.chatTools.todoWriteOneAtATime }
    }
    if (!(await lists.setTodos(owner, threadId, agentId, todos))) return { error: zhCN.threads.notFound }
    events.publish(owner, 'todos.updated', { threadId, agentId, todos })
    return { todos }
  }

  // The calls of one step run side by side, but the last list written has to be the last one announced.
  const calls = new SerialQueues()
  return [
    defineTool({
      name: 'todo_write',
      description: zhCN.chatTools.todoWrite,
      parameters,
      execute: ({ todos }) => calls.run(threadId, () => write(todos)),
    }),
  ]
}
