/** Reading the JSON of a site's own API, in which anything may be missing or of another type. */
import type { SocialPost } from '@assistant/domain/browser-website'
import { isRecord } from '@assistant/server/core/util/json'

export type Social = Pick<SocialPost, 'platform'> & Partial<SocialPost>

/** The member at a path such as "author.avatar_thumb.url_list.0". */
export function at(value: unknown, path: string): unknown {
  let found = value
  for (const key of path.split('.')) {
    found = Array.isArray(found) ? found[Number(key)] : isRecord(found) ? found[key] : undefined
  }
  return found
}

export function listAt(value: unknown, path: string): unknown[] {
  const found = at(value, path)
  return Array.isArray(found) ? found : []
}

/** The text of the first of these members that is there. An empty text or a 0 is there. */
export function textAt(value: unknown, ...paths: string[]): string {
  return asText(paths.map((path) => at(value, path)).find((found) => found != null))
}

export function asText(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value).trim() : ''
}

export function isoTime(ms: number): string {
  return (ms > 0 && new Date(ms).toJSON()) || ''
}

/** Empty for a length that is missing or 0. */
export function seconds(ms: unknown): string {
  return Number(ms) ? String(Number(ms) / 1000) : ''
}
