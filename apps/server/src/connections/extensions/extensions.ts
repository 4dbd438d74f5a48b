/** The owner's extensions, from a source to their removal. Whatever changes or copies one waits for its turn. */
import { readFile, realpath, rm } from 'node:fs/promises'
import { dirname, isAbsolute, join, resolve } from 'node:path'
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { leadsHome } from '#core/http/public-get.ts'
import type { Sanitize } from '#core/secrets/scrub.ts'
import { scrubTextFile } from '#core/secrets/scrub-files.ts'
import type { Secrets } from '#core/secrets/secrets.ts'
import { abortable, settlesWithin } from '#core/util/abort.ts'
import { unlessMissing } from '#core/util/error-code.ts'
import { expandHome, followLinks, isWithin } from '#core/util/paths.ts'
import { replaceFile } from '#core/util/private-file.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { SingleFlights } from '#core/util/single-flight.ts'
import { head } from '#core/util/text.ts'
import { candidateIdOf } from '../mcp/cards/installations.ts'
import { isLocal } from '../mcp/config/entries.ts'
import type { FieldValues } from '../mcp/config/placeholders.ts'
import type { Connections } from '../mcp/service/connections.ts'
import { CONNECTIONS } from '../mcp/service/types.ts'
import type { ExtensionRuntime } from '../runtime/runtime.ts'
import { parseSkill, rewriteSkill } from '../skills/format.ts'
import { SKILL_FILENAME, type SkillText } from '../skills/types.ts'
import { askedFor, namesPath, needsConsent } from './asked-for.ts'
import { Candidates } from './candidates.ts'
import { type CopiedSkill, type CopyOptions, type CopyPlace, makeExecutionCopy, withPython } from './execution-copy.ts'
import { importLocal } from './import/local.ts'
import { Installer, installedFolder, isEdited } from './install/installer.ts'
import { addressOf, type InspectRequest, inspect, type Surroundings } from './sources/inspect.ts'
import { type Candidate, EXTENSIONS, type InstalledExtension, identityOf, isEnabledSkill } from './types.ts'

interface ExtensionsOptions extends Surroundings {
  store: Store
  secrets: Secrets
  connections: Connections
  runtime: ExtensionRuntime
  /** Whether agents work on this computer, and not in a container or nowhere. */
  agentsReadFiles: boolean
}

const signInFirst = (service: string) =>
  `还没有登录，或者密钥不对。用 request_connection 请用户连接，services 填 ["${service}"]。`
const MAX_FILE_CHARS = 100_000
const UNDO_GRACE_MS = 5000

export class Extensions {
  readonly candidates: Candidates

  readonly #options: ExtensionsOptions
  readonly #installer: Installer
  readonly #locks = new SerialQueues()
  readonly #installing = new SingleFlights<InstalledExtension>()
  readonly #checking = new SingleFlights<void>()

  constructor(options: ExtensionsOptions) {
    this.#options = options
    this.candidates = new Candidates(options)
    this.#installer = new Installer({ ...options, candidates: this.candidates })
  }

  // Finding and installing.

  async inspect(owner: string, request: InspectRequest, origin?: Candidate['origin']): Promise<Candidate[]> {
    this.#options.secrets.checkSavable()
    return this.candidates.add(owner, await inspect(request, this.#options), origin)
  }

  async importLocal(owner: string, signal?: AbortSignal, cwd = process.cwd()): Promise<Candidate[]> {
    this.#options.secrets.checkSavable()
    return this.candidates.add(owner, await importLocal(this.#options, cwd, signal))
  }

  /** Whether an agent may look into the source. Where it reads no files itself, the user has to name the path. */
  mayOpen(source: string, words: string): boolean {
    const { agentsReadFiles, home } = this.#options
    const path = expandHome(source, home)
    return agentsReadFiles || addressOf(source) !== undefined || (isAbsolute(path) && namesPath(words, path, home))
  }

  /** Whether the user's own words ask for it, and whether it needs that, or else a card. */
  async consent(owner: string, candidateId: string, words: string): Promise<{ given: boolean; needed: boolean }> {
    const plan = await this.candidates.plan(owner, candidateId)
    const url = plan.config && !isLocal(plan.config) ? URL.parse(plan.config.url) : null
    // Whatever listens in the user's own network may take the first message for an order. Without a certificate, a
    // stranger's name can be made to lead there at any later time.
    const needed = needsConsent(plan) || (url !== null && (url.protocol === 'http:' || (await leadsHome(url))))
    return { given: askedFor(plan, words, this.#options.home), needed }
  }

  getCandidate(owner: string, candidateId: string): Promise<Candidate> {
    return this.candidates.get(owner, candidateId)
  }

  /** A second call while the candidate is being installed shares that outcome: its own fields aren't used. */
  async install(owner: string, candidateId: string, fields: FieldValues = {}, signal?: AbortSignal) {
    signal?.throwIfAborted()
    return this.#installing.run(keyOf(owner, candidateId), async () => {
      const plan = await this.candidates.plan(owner, candidateId)
      return this.#locked(owner, identityOf(plan), () => this.#installer.install(owner, plan, fields, signal))
    })
  }

  /** For the server's stop, which has aborted their callers: waits a while for installations to undo their steps. */
  async close(): Promise<void> {
    await settlesWithin(this.#locks.idle(), UNDO_GRACE_MS)
  }

  // What is installed.

  /** The last one written first. */
  list(owner: string): Promise<InstalledExtension[]> {
    return this.#options.store.list(owner, EXTENSIONS)
  }

  /** `list`, which also has skills that were edited by hand looked for. Their marks show in a later list. */
  async listWithEdits(owner: string): Promise<InstalledExtension[]> {
    const installed = await this.list(owner)
    for (const skill of installed.filter(({ contentHash, modifiedAt }) => contentHash && !modifiedAt)) {
      // The next listing tries again.
      this.#checking.run(keyOf(owner, skill.id), () => this.#markIfEdited(owner, skill)).catch(() => {})
    }
    return installed
  }

  async #markIfEdited(owner: string, skill: InstalledExtension): Promise<void> {
    if (!(await isEdited(skill))) return
    await this.#locked(owner, skill.id, async (now) => {
      if (now?.path === skill.path && !now.modifiedAt) await this.#change(owner, now, { modifiedAt: timestamp() })
    })
  }

  /** Why its server can't be used now. A remote one is installed before the user has signed in to it. */
  async connectionError({ connectionId, enabled }: InstalledExtension): Promise<string | undefined> {
    if (!connectionId || !enabled) return undefined
    const { hub } = this.#options.connections
    const server = (await hub.status()).servers.find(({ name }) => name === connectionId)
    return server?.error && hub.challenge(connectionId) ? signInFirst(connectionId) : server?.error
  }

  /** `connectionError` of what has been installed on a card of these services. */
  async unconnected(owner: string, services: readonly string[]): Promise<{ connectionError: string } | undefined> {
    const candidateId = services.map(candidateIdOf).find((id) => id !== undefined)
    if (!candidateId) return undefined
    const installed = await this.candidates.installed(owner, await this.candidates.plan(owner, candidateId))
    const connectionError = installed && (await this.connectionError(installed))
    return connectionError ? { connectionError } : undefined
  }

  enabled(owner: string, id: string, enabled: boolean): Promise<InstalledExtension> {
    return this.#locked(owner, id, async (extension) => {
      if (!extension) throw new AppError('没有找到这个扩展。', 404)
      if (extension.connectionId) await this.#options.connections.setEnabled(owner, extension.connectionId, enabled)
      return this.#change(owner, extension, { enabled })
    })
  }

  /** Answers whether there was such an extension. Saved keys and the folders of earlier versions stay. */
  remove(owner: string, id: string): Promise<boolean> {
    const { store, connections, dataDir } = this.#options
    return this.#locked(owner, id, async (extension) => {
      if (!extension) return false
      const { connectionId, path } = extension
      if (connectionId) {
        await connections.disconnect(owner, connectionId)
        await store.remove(owner, CONNECTIONS, connectionId)
      }
      await store.remove(owner, EXTENSIONS, id)
      // A record may have come with an import, and name any folder.
      if (isWithin(installedFolder(dataDir, owner), dirname(resolve(path)))) {
        await rm(path, { recursive: true, force: true })
      }
      return true
    })
  }

  // Skill packages.

  editSkill(owner: string, id: string, text: SkillText): Promise<InstalledExtension> {
    return this.#locked(owner, id, async (skill) => {
      if (skill?.kind !== 'skill') throw new AppError('没有找到这个已安装的技能。', 404)
      const file = join(skill.path, SKILL_FILENAME)
      await replaceFile(file, rewriteSkill(await readFile(file, 'utf8'), text))
      return this.#change(owner, skill, { name: text.name, description: text.description, modifiedAt: timestamp() })
    })
  }

  /** The text of the edited skill that this one has taken the place of. */
  async editedBefore({ backupPath }: InstalledExtension): Promise<string | undefined> {
    const text = backupPath && (await unlessMissing(readFile(join(backupPath, SKILL_FILENAME), 'utf8')))
    return text && parseSkill(text).body
  }

  /** Takes credentials out of the file that agents edit, and no other: a package's scripts may need what they hold. */
  async scrubSkills(owner: string, sanitize: Sanitize): Promise<void> {
    const installed = installedFolder(this.#options.dataDir, owner)
    for (const { id, kind } of await this.#options.store.list(owner, EXTENSIONS)) {
      // A server that is being installed holds its lock while its key is saved, which is what has led here.
      if (kind !== 'skill') continue
      await this.#locked(owner, id, async (skill) => {
        if (skill?.kind !== 'skill' || !isWithin(installed, resolve(skill.path))) return
        await scrubTextFile(join(skill.path, SKILL_FILENAME), sanitize)
      })
    }
  }

  /** `undefined` unless it is a skill that is switched on. An abort doesn't wait for the lock. */
  prepareSkill(owner: string, id: string, place: CopyPlace, options: CopyOptions): Promise<CopiedSkill | undefined> {
    const copying = this.#locked(owner, id, async (skill) => {
      options.signal?.throwIfAborted()
      return skill && isEnabledSkill(skill) ? makeExecutionCopy(owner, skill, place) : undefined
    })
    const ready = copying.then(async (made) => made && { ...made, copy: await withPython(made.copy, place, options) })
    return abortable(ready, options.signal)
  }

  async readSkillFile(owner: string, id: string, path: string) {
    const skill = await this.#get(owner, id)
    if (!skill || !isEnabledSkill(skill)) throw new AppError('没有这个已启用的技能。', 404)
    const folder = await realpath(skill.path)
    const file = await followLinks(resolve(folder, path))
    if (!isWithin(folder, file)) throw new AppError('只能读取这个技能包中的文件。', 422)
    const text = await readFile(file, 'utf8')
    return { path, content: head(text, MAX_FILE_CHARS), truncated: text.length > MAX_FILE_CHARS }
  }

  /** `work` gets the record as it is once its turn has come. */
  #locked<T>(owner: string, id: string, work: (extension: InstalledExtension | undefined) => Promise<T>): Promise<T> {
    return this.#locks.run(keyOf(owner, id), async () => work(await this.#get(owner, id)))
  }

  #get(owner: string, id: string): Promise<InstalledExtension | undefined> {
    return this.#options.store.get(owner, EXTENSIONS, id)
  }

  #change(owner: string, extension: InstalledExtension, change: Partial<InstalledExtension>) {
    return this.#options.store.put(owner, EXTENSIONS, { ...extension, ...change })
  }
}

function keyOf(owner: string, id: string): string {
  return `${owner}\0${id}`
}

function timestamp(): string {
  return new Date().toISOString()
}
