/** What a model proposes from all that is known of the user: ideas, and the milestones of a goal. */
import { z } from 'zod'
import type { Store } from '#core/db/store.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { localDay } from '#core/util/time.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Goal } from '../goals/types.ts'
import { IDEAS, type IdeaContext, newIdea } from '../ideas/types.ts'
import { type AskServices, ask, known, replyList, replyText } from './ask.ts'

export interface SuggestionServices extends AskServices {
  store: Pick<Store, 'list' | 'insertIfAbsent'>
  context(owner: string): Promise<IdeaContext>
  /** Whether background work has a search or a browser. */
  canLookUp(owner: string): Promise<boolean>
}

const MAX_EARLIER_IDEAS = 30

const ideasReply = z.object({
  ideas: replyList(z.object({ title: replyText(80), reason: replyText(300), prompt: replyText(2000) }), 3),
})
const planReply = z.object({ milestones: replyList(replyText(200), 8) })

/**
 * The default agent does the tasks that come of this, and so they may draw on what only it knows. A title that was
 * proposed before isn't proposed again, whatever the user made of it.
 */
export async function runIdeas(services: SuggestionServices, owner: string): Promise<void> {
  const { store, context, canLookUp } = services
  const { system, prompt } = zhCN.feed.ideas
  const [facts, { tasks, goals }, earlier, looksUp] = await Promise.all([
    known(services, owner, DEFAULT_AGENT),
    context(owner),
    store.list(owner, IDEAS),
    canLookUp(owner),
  ])
  const recent = earlier.slice(0, MAX_EARLIER_IDEAS).map(({ title, status }) => ({ title, status }))
  const { ideas } = await ask(services, owner, {
    kind: 'ideas',
    system,
    prompt: prompt({ known: facts, tasks, goals, recent, today: localDay(new Date()), looksUp }),
    reply: ideasReply,
  })
  const now = new Date()
  for (const idea of ideas) {
    const id = sha256Hex(`model:${idea.title}`)
    const proposed = newIdea({ id, ...idea, evidence: [], kind: 'agent', input: { source: 'model' } }, now)
    await store.insertIfAbsent(owner, IDEAS, proposed)
  }
}

export async function planGoal(services: AskServices, owner: string, goal: Goal): Promise<string[]> {
  const { title, description, agentId } = goal
  const { system, prompt } = zhCN.feed.plan
  const facts = await known(services, owner, agentId)
  const question = { kind: 'plan', system, prompt: prompt(title, description, facts), reply: planReply } as const
  return (await ask(services, owner, question)).milestones
}
