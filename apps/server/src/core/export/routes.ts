import { Hono } from 'hono'
import { z } from 'zod'
import type { ServerConfig } from '../config.ts'
import type { Store } from '../db/store.ts'
import { readJson } from '../http/body.ts'
import type { AppEnv } from '../http/env.ts'
import { exportData } from './export-data.ts'

interface ExportRoutesOptions {
  config: Pick<ServerConfig, 'dataDir'>
  store: Pick<Store, 'dump'>
}

const exportSchema = z.object({ path: z.string().min(1).max(4096) })

/** POST /export, under "/api". The archive goes to a path on the server's own disk. */
export function exportRoutes({ config, store }: ExportRoutesOptions): Hono<AppEnv> {
  return new Hono<AppEnv>().post('/export', async (c) => {
    const { path } = await readJson(c, exportSchema)
    return c.json(await exportData(config, store, path))
  })
}
