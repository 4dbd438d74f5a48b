/** Which calls of MCP tools need the user's approval: orders, payments, security settings, and what destroys. */
import { decideBrowserAction } from '#computer/policy/steps.ts'
import { isRecord } from '#core/util/json.ts'
import type { McpTool } from '../hub/types.ts'

type Arguments = Record<string, unknown>

const BUYS = /\b(?:buy|purchase|pay|check ?out)\b/
/** What is transferred or charged without any money. */
const THINGS = 'files?|folders?|data|knowledge|calls?|battery|batteries|devices?|vehicles?'
const MOVES_MONEY = new RegExp(`(?<!\\b(?:${THINGS}) )\\b(?:charge|transfer)\\b(?! (?:${THINGS})\\b)`)
const ORDERS =
  /^order\b(?! by\b)|\b(?:create|place|submit|confirm) +(?:\w+ +){0,5}orders?\b(?! by\b)|\borders?\b(?! by\b) +(?:\w+ +){0,5}(?:create|place|submit|confirm)\b/
const ONLY_LOOKS = /\b(?:query|get|list|search|find|estimate|preview|calculate|details?|status|history)\b/
/** Tools whose arguments say what they look for, whatever words are in them. */
const READS = /^(?:get|list|search|find|read)\b|\bsearch$/
/** Tools whose arguments are what they write down, into one of `TEXTS`: "客户周五付款" in a note pays nothing. */
const WRITES = /\b(?:create|add|append|insert|update|edit|patch|write|save|send|post|push|reply|record|log)\b/
const TEXTS =
  /\b(?:pages?|blocks?|notes?|memos?|docs?|documents?|todos?|to dos?|reminders?|events?|issues?|pull requests?|comments?|drafts?|files?|expenses?)\b/

const DELETES_FILES = /^(?:delete|remove) (?:files?|directory|directories|folders?)$/
const FILE_OPERATIONS = /^(?:file|filesystem|file system) operations?$/
const NAMES_FILES = /^(?:paths?|(?:file|directory|folder) (?:paths?|ids?))$/

export function needsApproval(tool: McpTool, args: Arguments): boolean {
  const name = wordsOf(tool.tool)
  if (tool.destructive && !isPlainFileDeletion(name, tool, args)) return true
  if (name.split(' and ').some((step) => namesPurchase(step) && !ONLY_LOOKS.test(step))) return true
  const takesText = READS.test(name) || (WRITES.test(name) && TEXTS.test(name))
  const words = takesText && !namesPurchase(name) ? name : `${name} ${JSON.stringify(args)}`
  return decideBrowserAction(tool.tool, words).decision === 'confirm'
}

function namesPurchase(name: string): boolean {
  return BUYS.test(name) || MOVES_MONEY.test(name) || ORDERS.test(name)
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
