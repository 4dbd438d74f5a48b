import type { Context } from 'hono'
import { z } from 'zod'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { AppError } from '../errors.ts'
import { describeError, log } from '../log/index.ts'

// Validation messages are shown to the user as they are.
z.config(z.locales.zhCN())

/** Answers any failure as `{error, code}`. An unexpected one may hold user data: its message isn't logged. */
export function answerError(error: Error, c: Context): Response {
  const { message, code, status } = expected(error) ?? unexpected(error, c.req.path)
  return Response.json({ error: message, code }, { status })
}

// Errors of integrations are known by name, so that the pipeline depends on none of them.
function expected(error: Error): AppError | undefined {
  if (error instanceof AppError) return error
  if (error instanceof z.core.$ZodError) {
    return new AppError(error.issues.map((issue) => issue.message).join('；'), 422, 'INPUT')
  }
  if (error.name === 'PdfError' || error.name === 'RecurringEventError')
    return new AppError(error.message, 422, 'INPUT')
  if (error instanceof SyntaxError) return new AppError(zhCN.server.badRequest, 400, 'INPUT')
  return undefined
}

function unexpected(error: Error, path: string): AppError {
  log('error', 'request failed', { ...describeError(error), path })
  return new AppError(error.name === 'GoogleApiError' ? error.message : zhCN.server.requestFailed, 502)
}
