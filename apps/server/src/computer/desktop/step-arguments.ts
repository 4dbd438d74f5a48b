import { z } from 'zod'
import { isRecord } from '#core/util/json.ts'
import { head } from '#core/util/text.ts'
import type { DesktopArguments, DesktopToolInfo } from './tool-host.ts'

const anyArguments = z.record(z.string(), z.unknown())
const validators = new WeakMap<DesktopToolInfo, z.ZodType>()

/** What a model wrote, as the host is given it. Fails with a `ZodError` when it doesn't fit the tool's schema. */
export function stepArguments(tool: DesktopToolInfo, given: unknown): DesktopArguments {
  const validator = validators.get(tool) ?? validatorOf(tool)
  validators.set(tool, validator)
  const { data, error } = validator.safeParse(given ?? {})
  if (error) throw new z.ZodError(error.issues.flatMap(plainIssues))
  return withBatchModifiers(tool.name, anyArguments.parse(data))
}

type Issue = z.core.$ZodIssue

/** Of a command that fits no variant only "Invalid input" is said: this tells what the variant of its type lacks. */
function plainIssues(issue: Issue): Issue[] {
  if (issue.code !== 'invalid_union') return [issue]
  const meant = issue.errors.find((option) => !option.some(({ path }) => path[0] === 'type'))
  return meant?.flatMap((it) => plainIssues({ ...it, path: [...issue.path, ...it.path] })) ?? [issue]
}

function validatorOf({ inputSchema }: DesktopToolInfo): z.ZodType {
  try {
    return z.fromJSONSchema(inputSchema)
  } catch {
    // Such as a schema with if/then. The host still checks its own arguments.
    return anyArguments
  }
}

const keyStep = z.object({
  do: z.literal('key'),
  key: z.string().regex(/\S/),
  modifiers: z.array(z.enum(['cmd', 'shift', 'alt', 'ctrl'])),
})

const SHORT_NAMES = new Map([
  ['command', 'cmd'],
  ['control', 'ctrl'],
  ['option', 'alt'],
])

/** A batch reads a key's modifiers only from the key itself: without this, ⌘C would type a "c". */
export function withBatchModifiers(tool: string, args: DesktopArguments): DesktopArguments {
  const { steps } = args
  if (tool !== 'computer_batch' || !Array.isArray(steps)) return args
  const folded = steps.map(withModifiers)
  return folded.every((step, index) => step === steps[index]) ? args : { ...args, steps: folded }
}

function withModifiers(step: unknown): unknown {
  const { data } = keyStep.safeParse(step)
  if (!data || !isRecord(step)) return step
  const named = data.key.split('+').map((piece) => piece.trim().toLowerCase())
  const present = named.map((name) => SHORT_NAMES.get(name) ?? name)
  const missing = [...new Set(data.modifiers)].filter((modifier) => !present.includes(modifier))
  return missing.length > 0 ? { ...step, key: [...missing, data.key].join('+') } : step
}

/** A few words on what a step aims at, for a task's progress. */
export function stepTarget({ element, url, app, name, label, key, text, x, y }: DesktopArguments): string {
  if (element !== undefined && element !== null) {
    return `元素 [${element}]${typeof text === 'string' && text ? `，输入「${text}」` : ''}`
  }
  const words = [url, app, name, label, key, text].map((value) => (typeof value === 'string' ? value.trim() : ''))
  return head(words.find(Boolean) ?? '', 80) || (typeof x === 'number' ? `坐标 (${x}, ${y})` : '')
}
