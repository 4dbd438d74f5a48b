import { Hono } from 'hono'
import { z } from 'zod'
import { AppError } from '#core/errors.ts'
import type { AppEnv } from '#core/http/env.ts'
import { DEFAULT_AGENT, DEFAULT_OWNER } from '#core/identity.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { DesktopSessions } from './sessions.ts'

/** A tool names the frame's type. Others, such as SVG, could run scripts at this server's origin. */
const PICTURE_TYPES = new Set(['image/png', 'image/jpeg', 'image/webp'])

const screenshotQuery = z.object({ agentId: z.string().min(1).max(200).default(DEFAULT_AGENT) })

/** Mounted at "/api". The screen is shown only to the person at this computer. */
export function desktopRoutes({ desktop }: { desktop: Pick<DesktopSessions, 'frame'> }): Hono<AppEnv> {
  return new Hono<AppEnv>().get('/desktop/screenshot', (c) => {
    const { agentId } = screenshotQuery.parse(c.req.query())
    const frame = c.var.owner === DEFAULT_OWNER ? desktop.frame(agentId) : undefined
    if (!frame || !PICTURE_TYPES.has(frame.mimeType)) throw new AppError(zhCN.artifacts.noFrame, 404, 'ARTIFACT')
    return c.body(Buffer.from(frame.data, 'base64'), 200, {
      'Content-Type': frame.mimeType,
      'X-Content-Type-Options': 'nosniff',
      'Content-Security-Policy': "sandbox; default-src 'none'",
      'Cache-Control': 'no-store',
      'X-Frame-At': frame.at,
    })
  })
}
