/*
 * Lists and saves drafts of the owner that the request's context names, never of one named in the
 * body. A save either inserts a record or merges into the one that exists, and both ways answer
 * 201 with what is stored.
 */
import { randomUUID } from 'node:crypto'
import { type EmailDraft, emailDraftSchema } from '@assistant/domain/mail'
import { Hono } from 'hono'
import { z } from 'zod'
import type { Kind, Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'

type StoredDraft = EmailDraft & { id: string; createdAt: string }

const DRAFTS: Kind<StoredDraft> = 'drafts'

const draftBody = emailDraftSchema.extend({ id: z.uuid().optional() })

/** Mounted at "/api". The owner's unsent mail: a draft without an `id` is new, one with an `id` must exist. */
export function draftRoutes({ store }: { store: Pick<Store, 'list' | 'put' | 'compareAndSwap'> }): Hono<AppEnv> {
  return new Hono<AppEnv>()
    .get('/drafts', async (c) => c.json(await store.list(c.var.owner, DRAFTS)))
    .post('/drafts', async (c) => {
      const { owner } = c.var
      const { id, ...draft } = await readJson(c, draftBody)
      // `{}` expects no particular value, so the last save wins. Fields that the patch lacks,
      // `createdAt` among them, stay as they were.
      const stored = id
        ? await store.compareAndSwap(owner, DRAFTS, id, {}, draft)
        : await store.put(owner, DRAFTS, { ...draft, id: randomUUID(), createdAt: new Date().toISOString() })
      if (!stored) throw new AppError(zhCN.server.draftNotFound, 404)
      return c.json(stored, 201)
    })
}
