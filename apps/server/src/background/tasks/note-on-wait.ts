/** What a model is told of a task that waits for the user, or it would take the answer in the chat, which can't pass it on. */
import type { Task } from './types.ts'

const ANSWER_ON_CARD =
  '只有用户在这件事的工作卡上填写的回答才会送到后台；在对话里说的送不到，你也转交不了。请用户到工作卡上回答，不用做了就在那里停掉；不要自己另做一遍。'
const DECIDE_ON_CARD =
  '只有用户在这件事的审批卡片上点同意，后台才会接着做；在对话里说的送不到，你也不能代点。请用户去点卡片，不要自己另做一遍。'

export function noteOnWait({ status, state }: Pick<Task, 'status' | 'state'>) {
  if (status === 'waiting_approval') return { approvalNote: DECIDE_ON_CARD }
  // A task that waits on a connection card needs no answer: it goes on by itself once that is connected.
  return status === 'waiting_input' && !state.connectionCardId ? { questionNote: ANSWER_ON_CARD } : {}
}
