/**
 * The text of a skill's file: front matter between two lines of dashes, then Markdown. The front matter only looks
 * like YAML: people write `description: Use when: …`, which a YAML parser refuses.
 */
import { parseJson } from '#core/util/json.ts'
import type { SkillText } from './types.ts'

const LINE_BREAK = /\r?\n/
/** A line with a key, and the indented or blank lines below it. */
const FIELD = /^([^\s:#][^:\n]*):(.*)((?:\n(?:[ \t].*)?$)*)/gm
const BLOCK_MARK = /^[>|][-+]?$/
const FRONT_MATTER = /^---\r?\n(|[\s\S]*?\n)---(?:\r?\n|$)/

/** Never fails: a text without front matter is all body. */
export function parseSkill(text: string): SkillText {
  const start = text.startsWith('---') ? text.indexOf('\n') : -1
  const end = start < 0 ? -1 : text.indexOf('\n---', start)
  if (end < 0) return { name: '', description: '', body: text.trim() }

  const frontMatter = text.slice(start, end).replace(/\r(?=\n|$)/g, '')
  const fields = new Map(
    [...frontMatter.matchAll(FIELD)].map(([, key = '', value = '', below = '']) => [
      key.trim(),
      decode(value.trim(), below),
    ]),
  )
  return {
    name: fields.get('name') ?? '',
    description: fields.get('description') ?? '',
    body: text.slice(end + '\n---'.length).trim(),
  }
}

function decode(value: string, below: string): string {
  if (BLOCK_MARK.test(value)) return below.trim().replace(/\s*\n\s*/g, ' ')
  if (/^".*"$/s.test(value)) return String(parseJson(value) ?? value)
  return /^'.*'$/s.test(value) ? value.slice(1, -1).replaceAll("''", "'") : value
}

export function serializeSkill({ name, description, body }: SkillText, otherLines: readonly string[] = []): string {
  const fields = [`name: ${literal(name)}`, `description: ${literal(description)}`, ...otherLines]
  return ['---', ...fields, '---', body.trim(), ''].join('\n')
}

function literal(text: string): string {
  return JSON.stringify(text.replace(/[\r\n\u2028\u2029]+/g, ' ').trim())
}

/** The file with another name, description and body. Its other front matter, such as a licence, stays. */
export function rewriteSkill(text: string, skill: SkillText): string {
  const lines = FRONT_MATTER.exec(text)?.[1]?.split(LINE_BREAK).filter(Boolean) ?? []
  let replaced = false
  const kept = lines.filter((line) => {
    if (!/^\s/.test(line)) replaced = /^(?:name|description):/.test(line)
    return !replaced
  })
  return serializeSkill(skill, kept)
}
