/*
 * Turns HTTP requests into calls on `ComputerService` and its answers into JSON, with the
 * signed-in owner from `c.var.owner` as the first argument throughout. Schemas check commands and
 * file requests here, while paths, leases and the on/off state are checked in the service, whose
 * errors carry the status. PDFs cross between the owner's stored files and the computer in two
 * steps.
 */
import { Hono } from 'hono'
import type { Files } from '#core/files/files.ts'
import { jsonBody, readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { computerCommandSchema } from './commands.ts'
import { computerPathSchema, computerWriteSchema, pdfImportSchema } from './schemas.ts'
import type { ComputerService } from './service.ts'

/** The owner's computer as the pages show and control it. They share its lease with the agents' tools. */
export function computerRoutes({
  computer,
  files,
}: {
  computer: ComputerService
  files: Pick<Files, 'bytes' | 'import'>
}): Hono<AppEnv> {
  const routes = new Hono<AppEnv>()

  routes.get('/', async (c) => c.json(await computer.snapshot(c.var.owner)))
  routes.post('/start', async (c) => c.json(await computer.start(c.var.owner)))
  // Not plain `stop`: this also records the time, which `userStop` returns until the computer is
  // started again.
  routes.post('/stop', async (c) => c.json(await computer.stopForUser(c.var.owner)))

  routes.get('/desktop', async (c) => c.json(await computer.desktopOnly().desktopUrl(c.var.owner)))
  routes.post('/desktop/actions', async (c) => {
    const action = await jsonBody(c)
    const { receipt, width, height, warning } = await computer.desktopOnly().desktopAction(c.var.owner, action)
    return c.json({ receipt, width, height, warning })
  })
  routes.get('/desktop/screenshot', async (c) => {
    const { mimeType, bytes } = await computer.desktopOnly().latestScreenshot(c.var.owner, c.req.query('receipt'))
    return c.body(new Uint8Array(bytes), 200, { 'Content-Type': mimeType, 'Cache-Control': 'no-store' })
  })

  routes.post('/commands', async (c) => {
    const input = await readJson(c, computerCommandSchema)
    // The request's own signal goes along, but no idempotency key, so the same request sent twice
    // counts as two commands.
    return c.json(await computer.execute(c.var.owner, input, { signal: c.req.raw.signal }))
  })
  routes.get('/commands/:id', async (c) => c.json(await computer.commandStatus(c.var.owner, c.req.param('id'))))
  // The provider is fixed when the service is built, so one check here is enough; elsewhere the
  // path isn't registered.
  if (computer.provider.name === 'host') {
    routes.post('/commands/:id/cancel', async (c) =>
      c.json(await computer.cancelCommand(c.var.owner, c.req.param('id'))),
    )
  }

  // Without `path` the query gives `undefined`, and `list` falls back to the workspace.
  routes.get('/files', async (c) => c.json(await computer.list(c.var.owner, c.req.query('path'))))
  routes.post('/files/read', async (c) => {
    const { path } = await readJson(c, computerPathSchema)
    return c.json(await computer.read(c.var.owner, path))
  })
  routes.post('/files/write', async (c) => {
    const { path, text } = await readJson(c, computerWriteSchema)
    return c.json(await computer.write(c.var.owner, path, text))
  })
  routes.post('/files/mkdir', async (c) => {
    const { path } = await readJson(c, computerPathSchema)
    return c.json(await computer.mkdir(c.var.owner, path))
  })
  routes.post('/files/import', async (c) => {
    const { path, fileId } = await readJson(c, pdfImportSchema)
    // The stored bytes are loaded before `writePdf` takes the lease, so a slow load doesn't block
    // the computer.
    return c.json(await computer.writePdf(c.var.owner, path, await files.bytes(c.var.owner, fileId)))
  })
  routes.post('/files/export', async (c) => {
    const { path } = await readJson(c, computerPathSchema)
    const { name, bytes } = await computer.pdfBytes(c.var.owner, path)
    return c.json(await files.import(c.var.owner, name, bytes, zhCN.computerErrors.fromComputer(path)), 201)
  })

  return routes
}
