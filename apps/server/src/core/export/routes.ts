import { Hono } from 'hono'
import { z } from 'zod'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ServerConfig } from '../config.ts'
import type { Store } from '../db/store.ts'
import { AppError } from '../errors.ts'
import { readJson } from '../http/body.ts'
import type { AppEnv } from '../http/env.ts'
import { exportData } from './export-data.ts'

interface ExportRoutesOptions {
  config: Pick<ServerConfig, 'dataDir' | 'mode'>
  store: Pick<Store, 'dump'>
}

const exportSchema = z.object({ path: z.string().min(1).max(4096) })

/** POST /export, under "/api". The archive goes to a path on the server's own disk, which isn't for anybody to fill. */
export function exportRoutes({ config, store }: ExportRoutesOptions): Hono<AppEnv> {
  return new Hono<AppEnv>().post('/export', async (c) => {
    if (config.mode === 'sample') throw new AppError(zhCN.exportData.notForSamples, 403)
    const { path } = await readJson(c, exportSchema)
    return c.json(await exportData(config, store, path))
  })
}
