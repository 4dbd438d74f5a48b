/** What the browser worker answers. Members beyond these are dropped. */
import { z } from 'zod'

/** A session, as the worker answers it and as it is stored. Both know it by this `id`. */
export const browserSessionSchema = z.object({
  id: z.string(),
  title: z.string(),
  url: z.string(),
  /** "idle" until it is opened; "error" when the last opening failed. */
  status: z.enum(['idle', 'active', 'closed', 'error']),
  updatedAt: z.string(),
})

export const pageReadSchema = z.object({
  url: z.string(),
  title: z.string().max(300),
  text: z.string().max(100_000),
  truncated: z.boolean(),
})

const named = { id: z.string(), name: z.string() }

export const downloadListSchema = z.object({
  downloads: z.array(z.object({ ...named, size: z.number(), mimeType: z.string() })),
  failures: z.array(z.object({ ...named, code: z.string(), message: z.string(), createdAt: z.string() })),
})

export type BrowserSession = z.output<typeof browserSessionSchema>
export type PageRead = z.output<typeof pageReadSchema>
export type DownloadList = z.output<typeof downloadListSchema>

/** A session with signed links, which last only minutes. */
export interface DecoratedSession extends BrowserSession {
  consoleUrl: string
  previewUrl: string
}

/** `url` is where the page has ended up. */
export interface PageObservation extends PageRead {
  sessionId: string
}
