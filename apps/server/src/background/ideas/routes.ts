/*
 * Lets the user ask for new ideas and decide on one. A refresh starts the feed, waits for the
 * search through mail and goals, and answers with the whole list, decided ideas included. A
 * decision first settles which agent it is for, then goes to `accept` or `dismiss`, and the idea
 * comes back as it then stands.
 */
import { Hono } from 'hono'
import { z } from 'zod'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import { parseJson } from '#core/util/json.ts'
import { type AgentLookup, agentFor, agentSelector } from '../agent-selector.ts'
import type { Feed } from '../feed/feed.ts'
import type { Ideas } from './ideas.ts'

interface IdeaRoutesOptions {
  ideas: Ideas
  feed: Pick<Feed, 'start'>
  agents: AgentLookup
}

const decisionBody = agentSelector.extend({
  action: z.enum(['accept', 'dismiss']),
  prompt: z.string().trim().min(1).max(12_000).optional(),
})

/** Mounted at "/api/agent". */
export function ideaRoutes({ ideas, feed, agents }: IdeaRoutesOptions): Hono<AppEnv> {
  return new Hono<AppEnv>()
    .post('/ideas/refresh', async (c) => {
      const { owner } = c.var
      // Read as text and not with `readJson`, because a body that doesn't fit, such as `[]`, must
      // not fail the refresh. It counts as naming no agent.
      const { agentId } = agentSelector.catch({}).parse(parseJson(await c.req.text()))
      feed.start(owner, 'ideas')
      await ideas.refreshNow(owner, agentId)
      return c.json(await ideas.list(owner))
    })
    .post('/ideas/:id', async (c) => {
      const [owner, id] = [c.var.owner, c.req.param('id')]
      const { action, prompt, agentId: named } = await readJson(c, decisionBody)
      // Looked up for a dismissal too, although only `accept` uses the agent and the prompt.
      const agentId = await agentFor(agents, owner, named)
      return c.json(
        await (action === 'accept' ? ideas.accept(owner, id, { prompt, agentId }) : ideas.dismiss(owner, id)),
      )
    })
}
