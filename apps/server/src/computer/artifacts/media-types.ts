/*
 * Gives the MIME type for a kind of content, or for a path by its extension.
 */
import { extname } from 'node:path'
import type { ContentKind } from './types.ts'

/**
 * The `Record` type demands an entry for every `ContentKind`, so a new kind won't compile without
 * one.
 */
export const CONTENT_TYPES: Record<ContentKind, string> = {
  web: 'text/html',
  svg: 'image/svg+xml',
  mermaid: 'text/vnd.mermaid',
  markdown: 'text/markdown',
  code: 'text/plain',
}

const EXTENSIONS = Object.entries({
  'text/markdown': ['.md', '.markdown'],
  'text/plain': ['.txt', '.log', '.mmd', '.py', '.js', '.ts', '.tsx', '.sh'],
  'text/csv': ['.csv'],
  'application/json': ['.json'],
  'text/html': ['.html', '.htm'],
  'image/svg+xml': ['.svg'],
  'image/png': ['.png'],
  'image/jpeg': ['.jpg', '.jpeg'],
  'image/gif': ['.gif'],
  'image/webp': ['.webp'],
  'application/pdf': ['.pdf'],
  'video/mp4': ['.mp4', '.m4v'],
  'video/quicktime': ['.mov'],
  'video/webm': ['.webm'],
  'audio/mpeg': ['.mp3'],
  'audio/mp4': ['.m4a'],
  'audio/wav': ['.wav'],
  'audio/aac': ['.aac'],
  'audio/flac': ['.flac'],
  'audio/ogg': ['.ogg'],
})

/**
 * `a/B.JPG` gives `.jpg` and so `image/jpeg`. A name without an extension, such as `.gitignore`,
 * gives an empty string and falls through to the default.
 */
export function mimeOf(path: string): string {
  const extension = extname(path).toLowerCase()
  return EXTENSIONS.find(([, extensions]) => extensions.includes(extension))?.[0] ?? 'application/octet-stream'
}
