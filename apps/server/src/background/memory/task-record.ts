/** A finished task as one text. Lessons have to quote from it. */
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'

export interface LessonInput {
  taskId: string
  agentId: string
  agentName: string
  summaryProfile?: string
  title: string
  prompt: string
  status: 'succeeded' | 'failed'
  result?: string
  error?: string
  answers: readonly { question?: string; answer: string }[]
  events: readonly { date: string; kind: string; title: string; detail?: string }[]
  updatedAt: string
}

const labels = zhCN.memory.lessons.record
/** What the heading of the steps takes, and the line that says how many are left out. */
const RESERVE = 20

/** Only steps are left out to keep the budget, from the middle. */
export function taskRecord(task: LessonInput, budget: number): string {
  const opening = [
    `${labels.title}：${task.title}`,
    `${labels.prompt}：${head(task.prompt, 2000)}`,
    `${labels.status}：${labels[task.status]}`,
    ...(task.answers.length > 0 ? [`${labels.answers}：`] : []),
    ...task.answers.map(
      ({ question, answer }) => `- ${question ? `${head(question, 300)} → ` : ''}${head(answer, 500)}`,
    ),
  ].join('\n')
  const ending = [
    ...(task.result ? [`${labels.result}：${head(task.result, 2000)}`] : []),
    ...(task.error ? [`${labels.error}：${head(task.error, 1000)}`] : []),
  ].join('\n')
  const steps = task.events
    .toSorted((a, b) => Date.parse(a.date) - Date.parse(b.date))
    .map(({ kind, title, detail }) => `- [${kind}] ${head(title, 200)}${detail ? `：${head(detail, 600)}` : ''}`)

  const room = budget - opening.length - ending.length - RESERVE
  return [opening, `${labels.steps}：`, ...fromBothEnds(steps, room), ending].filter(Boolean).join('\n')
}

function fromBothEnds(steps: string[], budget: number): string[] {
  let [front, back, room] = [0, 0, budget]
  while (front + back < steps.length) {
    const fromBack = back < front
    room -= (steps.at(fromBack ? -back - 1 : front)?.length ?? 0) + 1
    if (room < 0) return steps.toSpliced(front, steps.length - front - back, omission(steps.length - front - back))
    if (fromBack) back++
    else front++
  }
  return steps
}

function omission(steps: number): string {
  return `- …（省略 ${steps} 步）`
}
