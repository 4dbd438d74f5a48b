/** After a task: what should the agent know the next time? */
import { z } from 'zod'
import { agentScope } from '#chat/agents/profile.ts'
import { head } from '#core/util/text.ts'
import { localDay } from '#core/util/time.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type AskServices, ask, entries, replyText } from './ask.ts'
import { isOpenLesson, isSeenWhole, type MemoryFormer, SEEN_LENGTH } from './forming.ts'
import { isSecret } from './screening.ts'
import type { Memories } from './store.ts'
import { type LessonInput, taskRecord } from './task-record.ts'
import type { Memory, StoredMemory } from './types.ts'

interface TaskLessonsServices extends AskServices {
  memories: Pick<Memories, 'list'>
  former: Pick<MemoryFormer, 'formLesson'>
  now?(): Date
}

const texts = zhCN.memory
const TIMEOUT_MS = 60_000
const RECORD_BUDGET = 12_000
const MAX_SHOWN = 40
const MAX_TITLE_LENGTH = 40
const MAX_READ = 10
/**
 * Counted after the check of evidence but before `formLesson`, so an unbacked entry costs no place
 * while one that is already known does.
 */
const MAX_KEPT = 3

/** A lesson as a model proposes it. */
export const lessonEntry = z.object({
  content: replyText(4, 300),
  basis: replyText(1, 500),
  evidence: replyText(4, 1000),
  verified: z.boolean().catch(false),
})

/**
 * A reply without a usable list counts as one with no lessons, so a malformed answer doesn't make
 * the task's follow-up fail.
 */
const replySchema = entries(lessonEntry.extend({ replaces: z.string().optional() }), MAX_READ).catch([])

/** Whether the record really holds the evidence, and nothing of the lesson is a secret. */
export function isBackedBy(record: string | undefined, { content, basis, evidence }: z.output<typeof lessonEntry>) {
  // The evidence must stand in the record word for word: a paraphrase fails, and so does
  // everything when there is no record.
  return record?.includes(evidence) === true && ![content, basis, evidence].some(isSecret)
}

/** A lesson as a model is reminded of it. */
export function briefLesson({ id, content }: StoredMemory) {
  return { id, content: head(content, SEEN_LENGTH) }
}

export class TaskLessons {
  readonly #with: TaskLessonsServices

  constructor(services: TaskLessonsServices) {
    this.#with = services
  }

  /** When it fails, the lessons formed until then stay. */
  async afterTask(owner: string, task: LessonInput): Promise<Memory[]> {
    const { memories, former, now = () => new Date() } = this.#with
    const { taskId, agentId, agentName, summaryProfile } = task
    const record = taskRecord(task, RECORD_BUDGET)
    // Filtered before it is cut, so that other memories don't use up the 40 places. `replaceable`
    // is only advice to the model: `formLesson` reads the old lesson again, because it may have
    // been reviewed, paused or changed while the model was answering.
    const known = (await memories.list(owner, { agentId }))
      .filter(({ kind, scope }) => kind === 'lesson' && scope === agentScope(agentId))
      .slice(0, MAX_SHOWN)
      .map((lesson) => ({ ...briefLesson(lesson), replaceable: isOpenLesson(lesson, agentId) && isSeenWhole(lesson) }))

    // Taken once, before the model is asked, so that the prompt and the provenance name the same
    // day even if the answer comes after midnight.
    const time = now()
    const reply = await ask(this.#with, {
      system: texts.lessons.system(agentName),
      prompt: texts.lessons.prompt(known, record, zhCN.chat.now(time)),
      timeoutMs: TIMEOUT_MS,
      summaryProfile,
      run: { owner, runId: `${taskId}:lessons`, agentId, taskId },
      usagePhase: 'task lessons usage',
    })

    const accepted = replySchema.parse(reply.lessons).filter((entry) => isBackedBy(record, entry))
    const provenance = texts.learnedFrom(agentName, head(task.title, MAX_TITLE_LENGTH), localDay(time))
    const formed: Memory[] = []
    // One after the other, so that each lesson is compared with those just stored: of two with the
    // same words in one reply, the second is found to be known. `proof` holds what remains of the
    // entry, its basis, evidence and `verified`.
    for (const { content, replaces, ...proof } of accepted.slice(0, MAX_KEPT)) {
      const lesson = { taskId, ...proof }
      const memory = await former.formLesson(owner, { content, provenance, replaces, lesson }, { agentId })
      if (memory) formed.push(memory)
    }
    return formed
  }
}
