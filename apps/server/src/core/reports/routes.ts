/*
 * Offers one POST route that checks a user's complaint, has `collectReport` build a report for the
 * owner of the request, and sends that report and any screenshot on as JSON. The address and the
 * password are read once, when the routes are built, so a later change to `options.config.reports`
 * has no effect on them.
 */
import { Hono } from 'hono'
import { z } from 'zod'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { reportDelivery, type ServerConfig } from '../config.ts'
import { AppError } from '../errors.ts'
import { readJson } from '../http/body.ts'
import type { AppEnv } from '../http/env.ts'
import { rememberSecret } from '../log/index.ts'
import { parseJson } from '../util/json.ts'
import { collectReport, type ReportSources } from './report.ts'

interface ReportRoutesOptions extends ReportSources {
  config: ReportSources['config'] & Pick<ServerConfig, 'reports'>
}

const complaintSchema = z.object({
  description: z.string().trim().min(1),
  screenshot: z.string().optional(),
  threadId: z.string().optional(),
  taskId: z.string().optional(),
})

/** POST /reports, under "/api": uploads a diagnostic report, once. One that is refused (502) isn't kept. */
export function reportRoutes(options: ReportRoutesOptions): Hono<AppEnv> {
  const { url, password }: NonNullable<ServerConfig['reports']> = options.config.reports ?? reportDelivery
  rememberSecret(password)

  return new Hono<AppEnv>().post('/reports', async (c) => {
    const complaint = await readJson(c, complaintSchema)
    const report = await collectReport(options, c.var.owner, complaint)
    const response = await fetch(url, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...(password && { 'x-upload-password': password }) },
      body: JSON.stringify({ report, screenshot: complaint.screenshot }),
    })
    // What isn't JSON came from something in between, such as a hotel's sign-in page.
    const answer = parseJson(await response.text())
    // An error status fails, and so does a body that doesn't parse: a sign-in page that comes with
    // status 200 must not pass for a delivered report.
    if (!response.ok || answer === undefined) throw new AppError(zhCN.reports.failed, 502)
    // Goes out with status 200, whichever success status the upload got.
    return c.json(answer)
  })
}
