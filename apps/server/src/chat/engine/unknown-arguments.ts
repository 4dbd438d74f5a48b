/**
 * What a model has written under names that its tool doesn't have. Were they dropped in silence, a mail "for tomorrow"
 * would go out at once, and the user would be told that it goes tomorrow.
 */
import { isRecord } from '#core/util/json.ts'
import { head } from '#core/util/text.ts'
import { jsonSchemaOf, type ToolDefinition } from './tool.ts'

/** Remarks on the call itself, which many models like to add. */
const REMARKS: readonly string[] = [
  ...['reason', 'reasoning', 'rationale', 'explanation', 'justification', 'purpose', 'description'],
  ...['thought', 'thoughts', 'thinking'],
]

/** A model that repeats itself can make up thousands. */
const MAX_NAMES_LENGTH = 300

/** The tool, which now acts only when nothing that was asked of it would be lost. */
export function mindingUnknown(tool: ToolDefinition): ToolDefinition {
  return {
    ...tool,
    async execute(given) {
      const { properties } = jsonSchemaOf(tool)
      const args = isEmpty(given) ? {} : given
      if (!isRecord(properties) || !isRecord(args)) return tool.execute(given)

      const known = Object.keys(properties)
      const { meant, unknown } = sorted(known, args)
      if (unknown.length === 0) return tool.execute(meant)
      const names = head(unknown.join('、'), MAX_NAMES_LENGTH)
      const right = known.length > 0 ? `只有 ${known.join('、')}` : '也不需要参数'
      throw new Error(
        `没有执行：这个工具没有参数 ${names}，${right}。写错了名字就改对；用户没有要求的就去掉；用户要的、它却做不到的，换别的工具，或者先告诉用户，不要去掉它照做。`,
      )
    },
  }
}

/** Takes another spelling of a known name for that name, unless the call has both. */
function sorted(known: string[], args: Record<string, unknown>) {
  const meant: Record<string, unknown> = {}
  const unknown: string[] = []
  for (const [name, value] of Object.entries(args)) {
    const isFree = (other: string) => !Object.hasOwn(args, other) && !Object.hasOwn(meant, other)
    const own = known.find((other) => other === name || (plain(other) === plain(name) && isFree(other)))
    if (own) meant[own] = value
    else if (!isEmpty(value) && !REMARKS.includes(plain(name))) unknown.push(name)
  }
  return { meant, unknown }
}

/** `thread_id`, `threadID` and `threadId` are one name. */
function plain(name: string): string {
  return name.replace(/[_-]/g, '').toLowerCase()
}

function isEmpty(value: unknown): boolean {
  return value === null || value === '' || (typeof value === 'object' && Object.keys(value).length === 0)
}
