/** How an agent learns skills, sees which there are, and reads one. */
import { z } from 'zod'
import { refusableTool, type ToolDefinition } from '#chat/engine/tool.ts'
import type { ToolContext } from '#chat/engine/tool-context.ts'
import { joined, noteOnHidden, withoutGaps } from '#chat/engine/written-back.ts'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { PackageSkills } from './package-store.ts'
import { SKILL_MAX_BODY, SKILL_MAX_DESCRIPTION, SKILL_MAX_NAME, SkillNotFoundError, type SkillStore } from './types.ts'

/**
 * The texts for the model and the prompt: `guide` and `section` frame the list of skills, `tools`
 * describes each tool.
 */
const texts = zhCN.skills
/**
 * Goes into the description of `read_skill`, so the model has it before it calls. The field names
 * in it are those that the model looks for in the answer, so a field renamed there has to be
 * renamed here too.
 */
const ABOUT_COPIES =
  '安装的完整技能会自动准备工作副本；workspace 和 path 是本次新建的完整工作副本，outputDirectory 是程序已准备好的空输出目录。测试代码、输入和产物直接写进 outputDirectory，无需清空或重建任何临时目录，不执行额外 rm 或请求清理审批；执行包内脚本使用返回的 path 所在目录。若包内 Python 脚本缺少依赖，再调用 read_skill 并在 pythonPackages 中填写 PyPI 包名（如 pyyaml），自动在工作副本里准备独立虚拟环境；执行脚本使用返回的 pythonExecutable，不运行系统 pip、不另建环境或请求审批。任务完成后直接交付。'

/** A name with extras and versions: never an option, a path or an address. */
const PYTHON_REQUIREMENT = /^[A-Za-z0-9][\w.-]*(?:\[[\w,.-]+\])?(?:(?:==|~=|!=|<=|>=|<|>)[\w.*+!-]+)*$/
const MAX_PYTHON_PACKAGES = 30
/** The characters that all skills' descriptions together have in every prompt. */
const MAX_DESCRIPTIONS = 20_000

const skillId = z.string().min(1).max(200)
/**
 * Trims before it measures: a text of blanks alone fails `min(1)`, and blanks at the ends don't
 * count towards `max`.
 */
const trimmed = (max: number) => z.string().trim().min(1).max(max)
const saveParameters = z.object({
  name: trimmed(SKILL_MAX_NAME),
  description: trimmed(SKILL_MAX_DESCRIPTION),
  body: trimmed(SKILL_MAX_BODY),
  id: skillId.optional(),
})
/**
 * Each requirement has to match the whole pattern: `requests[socks]>=2.0` passes, while `-r` and
 * `./local` fail at their first character.
 */
const readParameters = z.object({
  id: skillId,
  pythonPackages: z.array(z.string().regex(PYTHON_REQUIREMENT)).max(MAX_PYTHON_PACKAGES).optional(),
})
const deleteParameters = z.object({ id: skillId })

const tool = refusableTool(SkillNotFoundError)

/** The system prompt's list of skills: without their bodies, or a package's text that would fill every request. */
export async function skillsSection(skills: Pick<SkillStore, 'list'>, owner: string): Promise<string> {
  // The limits of `saveParameters` bind only what the model saves through the tool, so whatever
  // the list brings is cut to the same lengths here.
  const listed = (await skills.list(owner)).map(({ id, name, description }) => ({
    id,
    name: head(name, SKILL_MAX_NAME),
    description: head(description, SKILL_MAX_DESCRIPTION),
  }))
  const total = listed.reduce((sum, { description }) => sum + description.length, 0)
  // Twenty descriptions of 1536 characters make 30,720, so each is cut to 1000. When the total
  // fits, the share is the total itself, which no single description exceeds, so nothing is cut.
  // An empty list has a total of 0 and never reaches the division.
  const share = total > MAX_DESCRIPTIONS ? Math.floor(MAX_DESCRIPTIONS / listed.length) : total
  // JSON escapes line breaks and quotes, so a description can't spill out of its own line of the
  // list.
  const lines = listed.map((skill) => `- ${JSON.stringify({ ...skill, description: head(skill.description, share) })}`)
  return lines.length === 0 ? texts.guide : [texts.guide, '', texts.section, ...lines].join('\n')
}

export function skillTools(
  skills: Pick<PackageSkills, 'list' | 'get' | 'save' | 'prepare' | 'remove'>,
  { owner, signal, before }: Pick<ToolContext, 'owner' | 'signal' | 'before'>,
): ToolDefinition[] {
  return [
    tool({
      name: 'save_skill',
      description: texts.tools.save,
      parameters: saveParameters,
      async execute(skill) {
        // Awaited ahead of the store, so nothing is saved if it rejects.
        await before()
        // A function, so the stored body is read only when it is asked for. A new skill has none.
        const present = async () => (skill.id === undefined ? undefined : (await skills.get(owner, skill.id))?.body)
        const { text: body, note } = await withoutGaps(skill.body, present)
        const { id, name, description } = await skills.save(owner, { ...skill, body })
        const saved = skill.id === undefined ? 'created' : 'rewritten'
        // A rewrite skips this search. The list already holds the new skill, hence the comparison
        // of ids below.
        const others = saved === 'created' ? await skills.list(owner) : []
        const twin = others.find((other) => other.name === name && other.id !== id)
        const message = joined(note, twin && texts.sameName(twin.id, id))
        return { id, name, description, saved, ...(message && { message }) }
      },
    }),
    tool({
      name: 'read_skill',
      description: `${texts.tools.read} ${ABOUT_COPIES}`,
      parameters: readParameters,
      async execute({ id: asked, pythonPackages }) {
        // A call that is already aborted prepares no working copy.
        signal.throwIfAborted()
        const skill = await skills.prepare(owner, asked, { pythonPackages, signal })
        if (!skill) throw new SkillNotFoundError()
        const { id, name, description, body, copy, executionUnavailable } = skill
        const message = noteOnHidden(body)
        // The fields of the copy lie beside those of the skill, not nested. Without a copy the
        // spread adds nothing.
        return {
          ...{ id, name, description, body, ...copy },
          ...(executionUnavailable && { executionUnavailable }),
          ...(message && { message }),
        }
      },
    }),
    tool({
      name: 'delete_skill',
      description: texts.tools.remove,
      parameters: deleteParameters,
      async execute({ id }) {
        await before()
        await skills.remove(owner, id)
        return { deleted: true, id }
      },
    }),
  ]
}
