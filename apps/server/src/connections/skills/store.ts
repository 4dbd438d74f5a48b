/** The skills that agents have written, each a folder with one file. Nothing is cached: the user may edit them. */
import { readFileSync, statSync } from 'node:fs'
import { lstat, mkdir, readdir, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { backgroundFailure } from '#core/log/index.ts'
import type { Sanitize } from '#core/secrets/scrub.ts'
import { scrubTextFile } from '#core/secrets/scrub-files.ts'
import { unlessMissing } from '#core/util/error-code.ts'
import { replaceFile } from '#core/util/private-file.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { parseSkill, serializeSkill } from './format.ts'
import { SKILL_FILENAME, type Skill, SkillNotFoundError, type SkillStore, type SkillText } from './types.ts'

const MAX_ID_LENGTH = 64

export class FileSkills implements SkillStore {
  readonly #dataDir: string
  /** The tools of one step run side by side: two new skills would find the same id free. */
  readonly #changes = new SerialQueues()

  constructor(dataDir: string) {
    this.#dataDir = dataDir
  }

  /** Oldest first. Every turn's prompt asks for this, so one that can't be read is only logged, and left out. */
  async list(owner: string): Promise<Skill[]> {
    const entries = (await unlessMissing(readdir(this.#ownerDir(owner), { withFileTypes: true }))) ?? []
    const folders = entries.filter((entry) => entry.isDirectory())
    const skills = await Promise.all(
      folders.map(({ name }) =>
        this.get(owner, name).catch((error: unknown) => void backgroundFailure('read skill', error)),
      ),
    )
    return skills
      .filter((skill) => skill !== undefined)
      .sort((a, b) => a.createdAt.localeCompare(b.createdAt) || a.id.localeCompare(b.id))
  }

  /** A file without a body is no skill. */
  async get(owner: string, id: string): Promise<Skill | undefined> {
    if (!isSafeId(id)) return undefined
    const path = this.#path(owner, id)
    const file = await unlessMissing(readAtOnce(path))
    if (!file) return undefined
    const [text, { birthtimeMs, mtimeMs }] = file
    const { name, description, body } = parseSkill(text)
    const createdAt = new Date(birthtimeMs || mtimeMs).toISOString()
    return body ? { id, name: name || id, description, body, path, createdAt } : undefined
  }

  /** A write that fails leaves the old text. */
  save(owner: string, { id: given, ...text }: SkillText & { id?: string }): Promise<Skill> {
    return this.#changes.run(owner, async () => {
      const { id } =
        given === undefined ? { id: await this.#uniqueId(owner, text.name) } : await this.#require(owner, given)
      const path = this.#path(owner, id)
      await mkdir(dirname(path), { recursive: true, mode: 0o700 })
      await replaceFile(path, serializeSkill(text))
      return this.#require(owner, id)
    })
  }

  remove(owner: string, id: string): Promise<void> {
    return this.#changes.run(owner, async () => {
      const { path } = await this.#require(owner, id)
      await rm(dirname(path), { recursive: true, force: true })
    })
  }

  scrub(owner: string, sanitize: Sanitize): Promise<void> {
    return this.#changes.run(owner, async () => {
      for (const { path } of await this.list(owner)) await scrubTextFile(path, sanitize)
    })
  }

  async #require(owner: string, id: string): Promise<Skill> {
    const skill = await this.get(owner, id)
    if (!skill) throw new SkillNotFoundError()
    return skill
  }

  async #uniqueId(owner: string, name: string): Promise<string> {
    const base = skillId(name)
    for (let count = 1; ; count++) {
      const id = count === 1 ? base : `${base}-${count}`
      if (!(await unlessMissing(lstat(join(this.#ownerDir(owner), id))))) return id
    }
  }

  #ownerDir(owner: string): string {
    return join(this.#dataDir, 'skills', encodeURIComponent(owner))
  }

  #path(owner: string, id: string): string {
    return join(this.#ownerDir(owner), id, SKILL_FILENAME)
  }
}

/**
 * Every turn lists the skills before its first word: five trips through the thread pool for each would be felt. Only
 * plain files, since a pipe would be waited for.
 */
async function readAtOnce(path: string) {
  const stats = statSync(path)
  return stats.isFile() ? ([readFileSync(path, 'utf8'), stats] as const) : undefined
}

function isSafeId(id: string): boolean {
  return !['', '.', '..'].includes(id) && !/[/\\\0]/.test(id)
}

function skillId(name: string): string {
  const words = name
    .normalize('NFKC')
    .toLowerCase()
    .match(/[\p{L}\p{N}]+/gu) ?? ['skill']
  return [...words.join('-')].slice(0, MAX_ID_LENGTH).join('').replace(/-$/, '')
}
