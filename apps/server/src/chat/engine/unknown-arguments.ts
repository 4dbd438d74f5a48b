/**
 * What a model has written under names that its tool doesn't have. Were they dropped in silence, a mail "for tomorrow"
 * would go out at once, and the user would be told that it goes tomorrow.
 */
import { isPlainObject, isRecord } from '#core/util/json.ts'
import { head } from '#core/util/text.ts'
import { isPartList } from '../messages/content.ts'
import { parseArguments } from './arguments.ts'
import { jsonSchemaOf, type ToolDefinition } from './tool.ts'

interface Rule {
  /** The tool runs all the same, and its result says what had no effect. */
  tellsAfterwards: boolean
  /** What to do about the wish instead, where that is known. */
  wayOut?: string
}

export const OR_TELL = '用户要的、它却做不到的，换别的工具，或者先告诉用户，不要去掉它照做。'

/** A model that repeats itself can make up thousands. */
const MAX_NAMES_LENGTH = 300

/**
 * In `plain` spelling. Models like to add these about the call itself. The last belong to commands and to steps on a
 * page, whose neighbours are given them too.
 */
const ABOUT_THE_CALL = new Set([
  ...['reason', 'reasoning', 'rationale', 'explanation', 'justification', 'description', 'purpose'],
  ...['thought', 'thoughts', 'thinking', 'timeout', 'timeoutms', 'timeoutseconds', 'operationid'],
  ...['snapshotid', 'element'],
])
const TIME_LIMIT = 'timeoutSeconds'
/** What our tools do unasked: `notify: true` says nothing, and `sendInvitations: false` is a wish. */
const UNASKED = /^(enabled|send|notify|overwrite|start|success)/
/** As the `status` of a task that is being finished. */
const DONE = /^(completed?|done|success|succeeded|finished)$/i

/** The tool, which now acts only when nothing that was asked of it would be lost. */
export function mindingUnknown(tool: ToolDefinition, { tellsAfterwards, wayOut = OR_TELL }: Rule): ToolDefinition {
  return {
    ...tool,
    async execute(given) {
      const { properties, required } = jsonSchemaOf(tool)
      const args = saysNothing(given) ? {} : given
      if (!isRecord(properties) || !isRecord(args)) return tool.execute(given)

      const known = Object.keys(properties)
      const needed = known.filter((name) => Array.isArray(required) && required.includes(name))
      const { meant, unknown } = sorted({ tool: tool.name, known, needed }, args)
      if (unknown.size === 0) return tool.execute(meant)
      const names = head([...unknown.keys()].join('、'), MAX_NAMES_LENGTH)
      const lacks = `这个工具没有参数 ${names}，${known.length > 0 ? `只有 ${known.join('、')}` : '也不需要参数'}`
      if (!tellsAfterwards) throw new Error(`没有执行：${lacks}。写错了名字就改对；用户没有要求的就去掉；${wayOut}`)
      return withNote(await tool.execute(meant), `${lacks}；${names} 没有起作用。`)
    },
  }
}

interface Expected {
  tool: string
  /** The names of its arguments, and which of them it can't do without. */
  known: string[]
  needed: string[]
}

interface Sorted {
  meant: Record<string, unknown>
  unknown: Map<string, unknown>
}

function sorted(expected: Expected, args: Record<string, unknown>): Sorted {
  const { tool, known, needed } = expected
  const { meant, unknown }: Sorted = { meant: {}, unknown: new Map() }
  for (const [name, value] of Object.entries(args)) {
    const isFree = (candidate: string) => !Object.hasOwn(args, candidate) && !Object.hasOwn(meant, candidate)
    const own =
      known.find((candidate) => candidate === name) ??
      known.find((candidate) => plain(candidate) === plain(name) && isFree(candidate)) ??
      needed.find((candidate) => isSaidOf(name, candidate) && isFree(candidate))
    if (own) meant[own] = value
    else if (/^timeout/i.test(name) && known.includes(TIME_LIMIT)) meant[TIME_LIMIT] ??= inSeconds(value)
    else if (value !== tool && !isEmptyExtra(name, value) && !ABOUT_THE_CALL.has(plain(name))) unknown.set(name, value)
  }
  const whole = wholeCall(known, unknown)
  return whole && Object.values(meant).every((value) => value === tool) ? sorted(expected, whole) : { meant, unknown }
}

/** Some models write the call into its own arguments: `{"name": "search_mail", "arguments": {"query": "…"}}`. */
function wholeCall(known: string[], unknown: Map<string, unknown>): Record<string, unknown> | undefined {
  const [value, ...others] = unknown.values()
  const args = typeof value === 'string' ? parseArguments(value) : value
  if (others.length > 0 || !isRecord(args)) return undefined
  return Object.keys(args).some((name) => known.some((other) => plain(other) === plain(name))) ? args : undefined
}

/** Many models know a `timeout` in milliseconds. Nobody means 1000 seconds: that is more than a command may take. */
function inSeconds(limit: unknown): unknown {
  return Number(limit) >= 1000 ? Math.ceil(Number(limit) / 1000) : limit
}

/** `thread_id`, `threadID` and `threadId` are one name. */
function plain(name: string): string {
  return name.replace(/[_-]/g, '').toLowerCase()
}

/** `file_path` for the `path`, `memoryId` for the `id`. */
function isSaidOf(name: string, reference: string): boolean {
  return ['id', 'path', 'url'].includes(reference) && plain(name).endsWith(reference)
}

/** Nothing is lost without it. */
function isEmptyExtra(name: string, value: unknown): boolean {
  const unasked = UNASKED.exec(plain(name))?.[0]
  if (value === true) return unasked === plain(name)
  if (value === false) return !unasked
  return saysNothing(value) || (typeof value === 'string' && DONE.test(value))
}

function saysNothing(value: unknown): boolean {
  return !value || (typeof value === 'object' && Object.keys(value).length === 0)
}

/** In front, where no cut reaches it. */
function withNote(result: unknown, unused: string): unknown {
  if (isPartList(result)) return [{ type: 'text', content: unused }, ...result]
  return isPlainObject(result) ? { unused, ...result } : { unused, result }
}
