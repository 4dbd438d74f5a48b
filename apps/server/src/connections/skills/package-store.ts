/** The skills as agents see them: those that they wrote, and behind them the installed packages that are switched on. */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ComputerService } from '#computer/service/service.ts'
import type { ServerConfig } from '#core/config.ts'
import type { Store } from '#core/db/store.ts'
import { backgroundFailure } from '#core/log/index.ts'
import type { Sanitize } from '#core/secrets/scrub.ts'
import type { CopyOptions, CopyPlace, ExecutionCopy } from '../extensions/execution-copy.ts'
import type { Extensions } from '../extensions/extensions.ts'
import { type InstalledExtension, isEnabledSkill } from '../extensions/types.ts'
import { parseSkill } from './format.ts'
import type { FileSkills } from './store.ts'
import {
  extensionIdOf,
  isPackageId,
  packageSkillId,
  SKILL_FILENAME,
  type Skill,
  SkillNotFoundError,
  type SkillStore,
  type SkillText,
} from './types.ts'

interface PackageSkillsOptions {
  store: Pick<Store, 'cleanRecord'>
  authored: SkillStore & Pick<FileSkills, 'scrub'>
  extensions: Pick<Extensions, 'list' | 'prepareSkill' | 'editSkill' | 'scrubSkills' | 'remove'>
  computer: Pick<ComputerService, 'workspace' | 'presentable' | 'confined'> & { provider: { name: string } }
  config: Pick<ServerConfig, 'computerEnabled' | 'computerHostRoots'>
}

/** A package's skill has either a copy, or the reason why there is none. */
interface PreparedSkill extends Skill {
  copy?: ExecutionCopy
  executionUnavailable?: string
}

const NO_COPY = '当前电脑还没有这个技能的执行副本；可以读取技能正文和配套文件。'

export class PackageSkills implements SkillStore {
  readonly #options: PackageSkillsOptions

  constructor(options: PackageSkillsOptions) {
    this.#options = options
  }

  /** Every turn's prompt asks for this, so a package that can't be read is only logged, and left out. */
  async list(owner: string): Promise<Skill[]> {
    const [authored, installed] = await Promise.all([this.#options.authored.list(owner), this.#packages(owner)])
    const packages = await Promise.all(
      installed.map((extension) =>
        readPackage(extension).catch((error: unknown) => void backgroundFailure('skill package', error)),
      ),
    )
    return [...authored, ...packages.filter((skill) => skill !== undefined)]
  }

  async get(owner: string, id: string): Promise<Skill | undefined> {
    const authored = isPackageId(id) ? undefined : await this.#options.authored.get(owner, id)
    if (authored) return authored
    const extension = await this.#package(owner, id)
    return extension && readPackage(extension)
  }

  /** `get`, and for a package a fresh copy on the user's computer, in which its scripts can run. */
  async prepare(owner: string, id: string, options: CopyOptions): Promise<PreparedSkill | undefined> {
    const { extensions, computer, config } = this.#options
    const skill = await this.get(owner, id)
    if (!skill || !isPackageId(skill.id)) return skill
    if (computer.provider.name !== 'host' || !config.computerEnabled) return { ...skill, executionUnavailable: NO_COPY }

    const place: CopyPlace = {
      roots: [computer.workspace, ...(config.computerHostRoots ?? [])],
      resolve: (path) => computer.presentable(path),
      confined: (program) => computer.confined(program),
    }
    const prepared = await extensions.prepareSkill(owner, extensionIdOf(skill.id), place, options)
    // An edit or an update may have come first.
    return prepared && { ...skill, ...parseSkill(prepared.text), copy: prepared.copy }
  }

  async save(owner: string, given: SkillText & { id?: string }): Promise<Skill> {
    const skill = this.#options.store.cleanRecord(owner, given)
    const { id, name, description, body } = skill
    if (id === undefined || !isPackageId(id)) return this.#options.authored.save(owner, skill)
    const text = { name, description, body }
    return packageSkill(await this.#options.extensions.editSkill(owner, extensionIdOf(id), text), text)
  }

  /** A package is uninstalled, also one that can't be read. */
  async remove(owner: string, id: string): Promise<void> {
    if (!isPackageId(id)) return this.#options.authored.remove(owner, id)
    const extension = await this.#package(owner, id)
    if (!extension) throw new SkillNotFoundError()
    await this.#options.extensions.remove(owner, extension.id)
  }

  /** Takes saved credentials out of every skill's text. */
  async scrub(owner: string): Promise<void> {
    const { store, authored, extensions } = this.#options
    const sanitize: Sanitize = (value) => store.cleanRecord(owner, value)
    await authored.scrub(owner, sanitize)
    await extensions.scrubSkills(owner, sanitize)
  }

  async #packages(owner: string): Promise<InstalledExtension[]> {
    return (await this.#options.extensions.list(owner)).filter(isEnabledSkill)
  }

  async #package(owner: string, id: string): Promise<InstalledExtension | undefined> {
    return (await this.#packages(owner)).find((extension) => extension.id === extensionIdOf(id))
  }
}

async function readPackage(extension: InstalledExtension): Promise<Skill> {
  return packageSkill(extension, parseSkill(await readFile(join(extension.path, SKILL_FILENAME), 'utf8')))
}

function packageSkill({ id, path, installedAt }: InstalledExtension, text: SkillText): Skill {
  return { id: packageSkillId(id), ...text, path: join(path, SKILL_FILENAME), createdAt: installedAt }
}
