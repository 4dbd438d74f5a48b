/**
 * The text of a skill's file: front matter between two lines of dashes, then Markdown. The front matter only looks
 * like YAML: people write `description: Use when: …`, which a YAML parser refuses.
 */
import { cleanText } from '@assistant/domain/clean-text'
import { z } from 'zod'
import { parseJson } from '#core/util/json.ts'
import type { SkillText } from './types.ts'

const LINE_BREAK = /\r?\n/
const FIELD = /^([^\s:#][^:]*):(.*)$/s
const BLOCK_MARK = /^[>|][-+]?$/
const FRONT_MATTER = /^---\r?\n(|[\s\S]*?\n)---(?:\r?\n|$)/

/** Takes out what a user who reads the skill can't see, but a model can. */
const skillText = z.object({ name: cleanText, description: cleanText, body: cleanText.trim() })

/** Reads any text: one without front matter is all body. */
export function parseSkill(text: string): SkillText {
  const start = text.startsWith('---') ? text.indexOf('\n') : -1
  const end = start < 0 ? -1 : text.indexOf('\n---', start)
  if (end < 0) return skillText.parse({ name: '', description: '', body: text })

  const lines = text.slice(start, end).split(LINE_BREAK)
  const fields = new Map<string, string>()
  for (const [index, line] of lines.entries()) {
    const [, key, value = ''] = FIELD.exec(line) ?? []
    if (key) fields.set(key.trim(), BLOCK_MARK.test(value.trim()) ? blockAt(lines, index + 1) : decode(value.trim()))
  }
  return skillText.parse({
    name: fields.get('name') ?? '',
    description: fields.get('description') ?? '',
    body: text.slice(end + '\n---'.length),
  })
}

/** The indented or blank lines from `first` on, as one line. */
function blockAt(lines: readonly string[], first: number): string {
  let end = first
  while (end < lines.length && !/^\S/.test(lines[end] ?? '')) end++
  const trimmed = lines.slice(first, end).map((line) => line.trim())
  return trimmed.filter(Boolean).join(' ')
}

function decode(value: string): string {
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
