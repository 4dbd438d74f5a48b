/** What a prompt is told of the memories. */
import { zhCN } from '#i18n/zh-CN/index.ts'
import { isInferred } from './habits.ts'
import type { Memories } from './store.ts'
import { type Memory, memoryView, shortened } from './types.ts'

const texts = zhCN.memory

/** In the order in which they are shown. */
const HEADINGS = ['preferences', 'pendingPreferences', 'facts', 'episodes', 'inferred', 'lessonsHeading'] as const

/** In characters. */
const BUDGETS = { preference: 24_000, lesson: 4000, other: 8000 }
const MAX_LENGTHS = { preference: 6000, lesson: 1500, other: 1500 }
/** What a memory's line takes beside its content and its source. */
const FIXED_COST = 100

/** Empty when there is nothing to tell. Facts are chosen by what they share with `search`. */
export async function memorySection(
  store: Pick<Memories, 'retrieve'>,
  owner: string,
  agentId: string,
  search: string,
): Promise<string> {
  const { memories, total } = await store.retrieve(owner, { agentId, search })
  if (memories.length === 0) return ''
  const fitted = withinBudget(memories)
  const groups = Map.groupBy(fitted, headingOf)

  const lines = [texts.section]
  for (const heading of HEADINGS) {
    const members = groups.get(heading)
    if (members) lines.push(texts[heading], ...members.map((memory) => `- ${JSON.stringify(memoryView(memory))}`))
  }
  if (fitted.length < memories.length) lines.push(texts.hidden(memories.length - fitted.length))
  if (fitted.length < total) lines.push(texts.more(fitted.length, total))
  return lines.join('\n')
}

/** The memories that fit their budgets, with their content cut. */
function withinBudget(memories: readonly Memory[]): Memory[] {
  const left = { ...BUDGETS }
  return memories.flatMap((memory) => {
    const budget = memory.kind === 'preference' || memory.kind === 'lesson' ? memory.kind : 'other'
    if (left[budget] < FIXED_COST) return []
    const shown = shortened(memory, Math.min(MAX_LENGTHS[budget], left[budget]))
    left[budget] -= shown.content.length + memory.provenance.length + FIXED_COST
    return [shown]
  })
}

function headingOf(memory: Memory): (typeof HEADINGS)[number] {
  if (isInferred(memory)) return 'inferred'
  switch (memory.kind) {
    case 'preference':
      return memory.reviewState === 'unreviewed' ? 'pendingPreferences' : 'preferences'
    case 'fact':
      return 'facts'
    case 'episode':
      return 'episodes'
    case 'lesson':
      return 'lessonsHeading'
  }
}
