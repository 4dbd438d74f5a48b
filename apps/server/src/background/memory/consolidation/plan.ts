/** Turns a model's proposals for tidying an agent's memory into a plan, keeping only what the facts bear out. */
import { z } from 'zod'
import { entries, replyText } from '../ask.ts'
import { isBackedBy, lessonEntry } from '../lessons.ts'
import { isSecret } from '../screening.ts'
import type { Lesson, StoredMemory } from '../types.ts'
import { wordsKey } from '../words.ts'

export interface Plan {
  create: NewMemory[]
  /** Each with the content that the model saw: it may have changed since. */
  verify: Seen[]
  /** One that is `into` a new memory, named by its key, is merged; any other was found invalid. */
  retire: (Seen & { into?: string; reason: string })[]
}

interface NewMemory {
  key: string
  kind: 'lesson' | 'episode'
  content: string
  lesson?: Lesson
}

type Seen = Pick<StoredMemory, 'id' | 'content'>

/** What the model was given, and what a plan is measured against. */
export interface Facts {
  /** The lessons to be checked. */
  checks: readonly StoredMemory[]
  /** The episodes that may be merged: none while there are few. */
  episodes: readonly StoredMemory[]
  /** Each task's record, by its id. */
  records: ReadonlyMap<string, string>
  /** All of the agent's own scope. */
  live: readonly StoredMemory[]
  forgottenKeys: readonly string[]
  provenance: string
}

const MAX_READ = 40
const MAX_NEW_LESSONS = 3
const MAX_MERGES = 5

const checkEntry = z.object({
  id: z.string(),
  verdict: z.enum(['correct', 'rewrite', 'invalid']),
  evidence: replyText(4, 1000),
  reason: replyText(1, 500),
  content: replyText(4, 300).optional(),
})
const replySchema = z.object({
  checks: entries(checkEntry, MAX_READ).catch([]),
  lessons: entries(lessonEntry.extend({ taskId: z.string() }), MAX_READ).catch([]),
  episodes: entries(z.object({ content: replyText(4, 300), absorbs: z.array(z.string()).min(1) }), MAX_READ).catch([]),
})
type Reply = z.output<typeof replySchema>

/** Whether a new text may be written. One that may, takes its words: a second with the same may not. */
type Admit = (content: string) => boolean

/** No plan when it would leave more lessons or episodes than there are, or longer ones: memory must not bloat. */
export function planOf(given: Record<string, unknown>, facts: Facts): Plan | undefined {
  const reply = replySchema.parse(given)
  const taken = new Set([...facts.forgottenKeys, ...facts.live.map(({ content }) => wordsKey(content))])
  const admit: Admit = (content) => {
    const key = wordsKey(content)
    if (!key || taken.has(key) || isSecret(content)) return false
    taken.add(key)
    return true
  }

  const plan: Plan = { create: [], verify: [], retire: [] }
  planChecks(plan, reply.checks, facts, admit)
  planLessons(plan, reply.lessons, facts, admit)
  planMerges(plan, reply.episodes, facts, admit)
  return grows(plan, 'lesson', facts) || grows(plan, 'episode', facts) ? undefined : plan
}

function planChecks(plan: Plan, checks: Reply['checks'], facts: Facts, admit: Admit): void {
  const open = new Map(facts.checks.map((memory) => [memory.id, memory]))
  for (const { id, verdict, evidence, reason, content } of checks) {
    const old = open.get(id)
    if (!old?.lesson || !facts.records.get(old.lesson.taskId)?.includes(evidence) || isSecret(reason)) continue
    open.delete(id)
    const seen = { id, content: old.content }
    const { taskId, verified } = old.lesson
    if (verdict === 'correct' && !verified) plan.verify.push(seen)
    if (verdict === 'invalid') plan.retire.push({ ...seen, reason })
    // Its evidence is stored, so it is screened like that of a new lesson.
    if (verdict === 'rewrite' && content && !isSecret(evidence) && admit(content)) {
      const key = `rewrite:${id}`
      plan.create.push({ key, kind: 'lesson', content, lesson: { taskId, basis: reason, evidence, verified } })
      plan.retire.push({ ...seen, into: key, reason })
    }
  }
}

function planLessons(plan: Plan, lessons: Reply['lessons'], { records }: Facts, admit: Admit): void {
  for (const [index, entry] of lessons.slice(0, MAX_NEW_LESSONS).entries()) {
    const { content, ...lesson } = entry
    if (!isBackedBy(records.get(lesson.taskId), entry) || !admit(content)) continue
    plan.create.push({ key: `lesson:${index}`, kind: 'lesson', content, lesson })
  }
}

function planMerges(plan: Plan, merges: Reply['episodes'], { episodes, provenance }: Facts, admit: Admit): void {
  let open = episodes
  let merged = 0
  for (const { content, absorbs } of merges) {
    const absorbed = open.filter(({ id }) => absorbs.includes(id))
    if (merged === MAX_MERGES || absorbed.length < new Set(absorbs).size || !admit(content)) continue
    open = open.filter((episode) => !absorbed.includes(episode))
    const key = `episode:${merged++}`
    plan.create.push({ key, kind: 'episode', content })
    plan.retire.push(...absorbed.map(({ id, content }) => ({ id, content, into: key, reason: provenance })))
  }
}

function grows({ create, retire }: Plan, ofKind: NewMemory['kind'], { live }: Facts): boolean {
  const added = create.filter(({ kind }) => kind === ofKind)
  const removed = live.filter(({ id, kind }) => kind === ofKind && retire.some((retired) => retired.id === id))
  const lengthOf = (memories: { content: string }[]) => memories.reduce((sum, { content }) => sum + content.length, 0)
  return added.length > removed.length || lengthOf(added) > lengthOf(removed)
}
