import { googleProposal, proposalSchema } from '@assistant/domain/proposals'
import { Hono } from 'hono'
import { z } from 'zod'
import { AppError } from '#core/errors.ts'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ActionService } from './service.ts'

interface ActionRoutesOptions {
  actions: Pick<ActionService, 'propose' | 'decide'>
  /** `get` fails with 404 for what is no file of the owner. */
  files: { get(owner: string, id: string): Promise<unknown> }
}

const decisionSchema = z.object({ hash: z.string(), decision: z.enum(['approve', 'deny']) })

/** Mounted at "/api". */
export function actionRoutes({ actions, files }: ActionRoutesOptions): Hono<AppEnv> {
  return new Hono<AppEnv>()
    .post('/actions', async (c) => {
      const proposal = await readJson(c, proposalSchema)
      // A page that could propose a command could also approve it, past the safety policy.
      if (!googleProposal(proposal.kind)) throw new AppError(zhCN.server.commandsFromAgent, 422)
      if (proposal.kind === 'email.send') {
        for (const id of proposal.data.attachmentIds) await files.get(c.var.owner, id)
      }
      return c.json(await actions.propose(c.var.owner, proposal), 201)
    })
    .post('/actions/:id/decide', async (c) => {
      const { hash, decision } = await readJson(c, decisionSchema)
      return c.json(await actions.decide(c.var.owner, c.req.param('id'), hash, decision))
    })
}
