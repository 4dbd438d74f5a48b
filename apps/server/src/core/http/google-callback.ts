import type { Handler } from 'hono'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { AppError } from '../errors.ts'

export interface GoogleSignIn {
  callback(state: string, code: string): Promise<unknown>
}

/** Where Google sends the user's browser back. It brings no session: `state` ties it to the sign-in that began. */
export function googleCallback(google: GoogleSignIn): Handler {
  return async (c) => {
    const { error, state, code } = c.req.query()
    if (error) return c.html(zhCN.server.googleCancelledPage, 400)
    if (!state || !code) throw new AppError(zhCN.server.googleCallbackIncomplete)
    await google.callback(state, code)
    return c.html(zhCN.server.googleConnectedPage)
  }
}
