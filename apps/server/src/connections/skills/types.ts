/** A skill is a way of working that is saved once, and read again before that kind of work. All agents share them. */
import { zhCN } from '#i18n/zh-CN/index.ts'

export const SKILL_FILENAME = 'SKILL.md'
export const SKILL_MAX_NAME = 80
export const SKILL_MAX_DESCRIPTION = 1536
export const SKILL_MAX_BODY = 100_000

const PACKAGE_PREFIX = 'package:'

export interface SkillText {
  name: string
  /** Says when to use the skill. */
  description: string
  body: string
}

export interface Skill extends SkillText {
  id: string
  /** The skill's file. */
  path: string
  createdAt: string
}

export interface SkillStore {
  list(owner: string): Promise<Skill[]>
  get(owner: string, id: string): Promise<Skill | undefined>
  /** Makes a new skill, or with an id rewrites that one, which has to exist. */
  save(owner: string, skill: SkillText & { id?: string }): Promise<Skill>
  remove(owner: string, id: string): Promise<void>
}

export class SkillNotFoundError extends Error {
  override readonly name = 'SkillNotFoundError'

  constructor() {
    super(zhCN.skills.notFound)
  }
}

/** The id of an installed package as a skill. No generated id has a colon. */
export function packageSkillId(extensionId: string): string {
  return PACKAGE_PREFIX + extensionId
}

export function isPackageId(id: string): boolean {
  return id.startsWith(PACKAGE_PREFIX)
}

/** Models drop the prefix, so a bare id is taken as it is. */
export function extensionIdOf(id: string): string {
  return isPackageId(id) ? id.slice(PACKAGE_PREFIX.length) : id
}
