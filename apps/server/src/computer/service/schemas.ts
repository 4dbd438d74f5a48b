/** The inputs that the routes and the tools share. */
import { z } from 'zod'
import { MAX_TEXT_BYTES } from './file-limits.ts'

export const textSchema = z.string().max(MAX_TEXT_BYTES)
export const computerPathSchema = z.object({ path: z.string().min(1).max(2048) })
export const computerWriteSchema = computerPathSchema.extend({ text: textSchema })
export const pdfImportSchema = computerPathSchema.extend({ fileId: z.string().min(1) })
