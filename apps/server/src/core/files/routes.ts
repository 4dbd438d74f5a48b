/*
 * Translates HTTP into calls of `Files` and leaves the checks of ownership, size and content to
 * it. The owner always comes from the context, never from the request's path or body. Errors are
 * thrown for the app around it to answer.
 */
import { Hono } from 'hono'
import { z } from 'zod'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { AppError } from '../errors.ts'
import { formFile, readJson } from '../http/body.ts'
import { inlineDisposition } from '../http/disposition.ts'
import type { AppEnv } from '../http/env.ts'
import type { Files } from './files.ts'

/**
 * Text for text fields, booleans for boxes; a number is refused here, before a PDF process starts.
 */
const fillSchema = z.object({ fields: z.record(z.string(), z.union([z.string(), z.boolean()])) })

/** Under "/api": uploading a PDF, showing it and filling its form. */
export function fileRoutes({ files }: { files: Pick<Files, 'import' | 'get' | 'bytes' | 'fill'> }): Hono<AppEnv> {
  return new Hono<AppEnv>()
    .post('/files', async (c) => {
      const file = await formFile(c, 'file')
      if (!file) throw new AppError(zhCN.server.choosePdf)
      return c.json(await files.import(c.var.owner, file.name, await file.bytes(), zhCN.server.uploadedByYou), 201)
    })
    .get('/files/:id/content', async (c) => {
      // The record is read first for its name, and a stranger's id already ends here with a 404.
      const { id, name } = await files.get(c.var.owner, c.req.param('id'))
      return c.body(await files.bytes(c.var.owner, id), 200, {
        'Content-Type': 'application/pdf',
        'Content-Disposition': inlineDisposition(name),
      })
    })
    .post('/files/:id/fill', async (c) => {
      const { fields } = await readJson(c, fillSchema)
      return c.json(await files.fill(c.var.owner, c.req.param('id'), fields), 201)
    })
}
