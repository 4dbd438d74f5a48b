/** How a page gets a token without ever seeing the access key. */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { keyFiles } from '@assistant/server/core/access/local-keys'
import type { Environment } from '@assistant/server/core/env-file'
import { unlessMissing } from '@assistant/server/core/util/error-code'
import { z } from 'zod'

export interface PageSession {
  apiUrl: string
  token: string
}

/**
 * A body that doesn't fit, `undefined` included, parses as an empty object, so the check for a
 * token decides and not a schema error.
 */
const answerSchema = z.object({ token: z.string().optional(), error: z.string().optional() }).catch({})

/** A sample workspace has none. */
export async function readAccessKey(dataDir: string, env: Environment = process.env): Promise<string | undefined> {
  // `||` and not `??`: a variable that is blank after trimming falls through to the key file.
  const key = env.KELVARN_ACCESS_KEY?.trim() || (await unlessMissing(readFile(join(dataDir, keyFiles.access), 'utf8')))
  return key?.trim() || undefined
}

/** Every call makes a new session. */
export async function openSession({ apiUrl, accessKey }: { apiUrl: string; accessKey?: string }): Promise<PageSession> {
  const response = await fetch(`${apiUrl}/api/session`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ accessKey }),
  })
  // A body that isn't JSON is dropped here, so a 502 with an HTML page is reported as "HTTP 502".
  // A good status without a token fails too.
  const { token, error } = answerSchema.parse(await response.json().catch(() => undefined))
  if (!response.ok || !token) throw new Error(`没能打开会话:${error || `HTTP ${response.status}`}`)
  return { apiUrl, token }
}
