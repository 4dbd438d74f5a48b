/*
 * Turns the CSV in a task's input into a stored spending result. The input is checked first, then
 * analysed, and the totals are saved as an artifact whose id goes into the task together with a
 * piece of evidence about the CSV. The run ends with the summary and the details as its text. A
 * fault in the CSV throws before anything is saved.
 */
import { z } from 'zod'
import type { Store } from '#core/db/store.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { saveResult } from '../tasks/results.ts'
import { finish, type TaskRunner } from '../tasks/run.ts'
import { agentOf, type Task } from '../tasks/types.ts'
import { inputOf } from './input.ts'

const financeInput = z.object({ csv: z.string() })
const texts = zhCN.tasks

/** Fails at the first fault of the CSV, in words for whoever has written it. */
export async function spendingOf(task: Pick<Task, 'input'>) {
  // Loaded on the first call, so the CSV parser costs nothing until a task needs it.
  const { analyzeSpending } = await import('./spending.ts')
  return analyzeSpending(inputOf(task, financeInput).csv)
}

/** Sums up the transactions of a CSV. It needs no model. */
export function financeRunner({ store }: { store: Pick<Store, 'put'> }): TaskRunner {
  return async (owner, task, context) => {
    await context.event('step', texts.analyzing)
    const data = await spendingOf(task)
    const { count, spending, period } = data
    // Two decimals for display only: 30.5 reads "30.50", while `data` keeps the number.
    const summary = texts.spendingSummary(count, spending.toFixed(2))
    const result = await saveResult(
      store,
      owner,
      { kind: 'finance', title: texts.spendingTitle, summary, data },
      { key: 'finance', taskId: task.id, agentId: agentOf(task) },
    )
    const excerpt = texts.csvExcerpt(count, period.from, period.to)
    await context.checkpoint({
      artifactIds: [result.id],
      evidence: [{ id: task.id, kind: 'user', title: texts.csvTitle, excerpt }],
    })
    return finish(task, context, `${summary}\n${texts.spendingDetails(data)}`)
  }
}
