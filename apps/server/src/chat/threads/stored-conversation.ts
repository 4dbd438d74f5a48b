import { MessageSchema } from '@ag-ui/core/schemas'
import { Hono } from 'hono'
import { z } from 'zod'
import type { Store } from '#core/db/store.ts'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'

const conversationBody = z.object({ messages: z.array(MessageSchema).max(1000) })

/** Mounted at "/api". One list of messages that the pages keep for their owner, apart from any thread. */
export function storedConversationRoutes({ store }: { store: Pick<Store, 'get' | 'put'> }): Hono<AppEnv> {
  return new Hono<AppEnv>()
    .get('/conversation', async (c) =>
      c.json((await store.get(c.var.owner, 'conversations', 'default')) ?? { messages: [] }),
    )
    .put('/conversation', async (c) => {
      const { messages } = await readJson(c, conversationBody)
      await store.put(c.var.owner, 'conversations', { id: 'default', messages })
      return c.json({ ok: true })
    })
}
