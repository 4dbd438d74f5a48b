/** What may be asked of a computer's files. A request travels to its provider as JSON. */
import { z } from 'zod'

/** Every provider answers these. */
const PLAIN_OPERATIONS = ['list', 'read', 'write', 'mkdir', 'read_pdf', 'write_pdf'] as const

/** What an agent may do to the entries of the user's own computer. */
export const ENTRY_OPERATIONS = [
  ...['create_directory', 'create_file', 'copy', 'move', 'rename', 'trash'],
  ...['delete_file', 'delete_empty_directory', 'delete_directory'],
] as const

export const fileRequestSchema = z.object({
  operation: z.enum([...PLAIN_OPERATIONS, ...ENTRY_OPERATIONS, 'edit', 'tree', 'delete_plan']),
  path: z.string(),
  text: z.string().optional(),
  base64: z.string().optional(),
  /** A PDF then replaces no file. */
  isNew: z.boolean().optional(),
  /** The new path; for "rename", the new name. */
  to: z.string().optional(),
  /** The deletion that "delete_plan" prepares. */
  kind: z.enum(['delete_file', 'delete_directory']).optional(),
  /** What the plan of a deletion has found there. */
  expect: z
    .object({
      dev: z.string(),
      ino: z.string(),
      entries: z.number().optional(),
      bytes: z.number().optional(),
      partial: z.boolean().optional(),
      digest: z.string().optional(),
    })
    .optional(),
  find: z.string().optional(),
  replace: z.string().optional(),
  all: z.boolean().optional(),
  depth: z.number().optional(),
  hidden: z.boolean().optional(),
})

export type FileRequest = z.output<typeof fileRequestSchema>

export interface Listing {
  path: string
  entries: { name: string; path: string; type: EntryType; size: number }[]
}

export type EntryType = 'file' | 'directory' | 'symlink'

/** Only the user's own computer reads pictures, and cuts long office documents. */
export type FileContent =
  | { path: string; truncated?: true; message?: string; text: string }
  | { path: string; image: Picture & { base64: string } }

/** A picture as a model gets it. `copied`: it is a JPEG that was made from the original. */
export interface Picture {
  mimeType: string
  width: number
  height: number
  copied: boolean
  original: { width: number; height: number; format: string }
}
