/** Which calls of MCP tools need the user's approval: orders, payments, security settings, and what destroys. */
import { decideBrowserAction } from '#computer/policy/steps.ts'
import { isRecord } from '#core/util/json.ts'
import type { McpTool } from '../hub/types.ts'

type Arguments = Record<string, unknown>

/** Names of what spends money. One may also transfer a file, book a meeting, renew a token, swap faces and reorder pages. */
const PURCHASES = [
  /\b(?:buy|purchase|pay|payout|donate|sell|refund|top ?up|check ?out)\b/,
  /^(?!.*\b(?:files?|folders?|calls?|issue|repository|ownership|battery)\b).*\b(?:charge|recharge|transfer)\b/,
  /^(?=.*\b(?:book|rebook|reserve|rent)\b).*\b(?:flight|hotel|ticket|train|ride|taxi|tour|car)s?\b/,
  /\b(?:renew(?: \w+)?|register|upgrade) (?:domain|subscription|membership|plan|licen[cs]e|insurance)s?\b|\bcreate subscription$/,
  /\bred (?:packet|envelope)s?\b|\brequest ride$|^order\b|^reorder(?: (?:last|previous|past)\b|$)/,
  /^(?=.*\b(?:create|make|place|submit|confirm)\b).*\b(?:order|booking|reservation|payment)s?\b/,
  /\b(?:send|swap|withdraw|execute|place) (?:funds|money|tokens?|transaction|trade|swap)\b|^(?:swap|trade|withdraw)$/,
  /\bclose (?:all )?positions?$/,
]

/** Looks something up, or thinks, whatever words are in its arguments. */
const LOOKS =
  /\b(?:get|list|search|find|read|query|fetch|estimate|preview|calculate|translate|maps?|git|sql|details?|status|history|info|tracking|summary|(?:order|refund|booking) policy|branch)\b|^order (?:items|prices?|by)\b|think(?:ing)?$/

/** Writes its arguments down: "客户周五付款" in a note pays nothing. But "update_order" may send the order off. */
const WRITES =
  /^(?!.*\b(?:order|booking|reservation)s?$).*\b(?:create|add|append|insert|update|edit|write|save|set|log|draft|generate|files?|comment|post page)\b/

/** But a service may take an order as a message. */
const SENDS = /\b(?:message|submit)\b/

const DELETES_FILES = /^(?:delete|remove) (?:files?|directory|directories|folders?)$/
const FILE_OPERATIONS = /^(?:file|filesystem|file system) operations?$/
const NAMES_FILES = /^(?:paths?|(?:file|directory|folder) (?:paths?|ids?))$/

export function needsApproval(tool: McpTool, args: Arguments): boolean {
  const name = wordsOf(tool.tool)
  if (tool.destructive && !isPlainFileDeletion(name, tool, args)) return true
  const steps = name.split(' and ').filter((step) => !LOOKS.test(step))
  if (steps.some((step) => PURCHASES.some((purchase) => purchase.test(step)))) return true
  if (steps.every((step) => WRITES.test(step)) && !SENDS.test(name)) return false
  return decideBrowserAction(tool.tool, `${name} ${JSON.stringify(args)}`).decision === 'confirm'
}

function isPlainFileDeletion(name: string, { inputSchema }: McpTool, args: Arguments): boolean {
  if (DELETES_FILES.test(name)) return true
  const operation = args.operation ?? args.action
  if (!FILE_OPERATIONS.test(name) || typeof operation !== 'string' || !DELETES_FILES.test(wordsOf(operation)))
    return false
  const declared = isRecord(inputSchema.properties) ? Object.keys(inputSchema.properties) : []
  return declared.some((parameter) => NAMES_FILES.test(wordsOf(parameter)) && isFilled(args[parameter]))
}

function isFilled(value: unknown): boolean {
  return (typeof value === 'string' || Array.isArray(value)) && value.length > 0
}

/** "createOrder", "create_order" and "create-order" are all "create order". */
export function wordsOf(name: string): string {
  return name
    .replace(/([a-z0-9])([A-Z])/g, '$1 $2')
    .replace(/[_.-]/g, ' ')
    .toLowerCase()
}
