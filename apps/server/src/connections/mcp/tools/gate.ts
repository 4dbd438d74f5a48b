/** Which calls of MCP tools need the user's approval: orders, payments, security settings, and what destroys. */
import { decideBrowserAction } from '#computer/policy/steps.ts'
import { isRecord } from '#core/util/json.ts'
import type { McpTool } from '../hub/types.ts'

type Arguments = Record<string, unknown>

/** What is transferred or charged without any money. */
const THINGS = 'files?|folders?|data|knowledge|calls?|battery|batteries|devices?|vehicles?'
const JOURNEY = '(?:flights?|hotels?|tickets?|trains?|rides?|taxis?|tours?|cars?)'
const MAKE = '(?:create|make|place|submit|confirm|issue(?= refund))'
/** "order_items" tells what was ordered, and "order_by_date" sorts. */
const NO_FACT = '(?! (?:by|info|tracking|summary|items|prices?|numbers?|ids?|book|policy)\\b)'
const ORDER = `(?:orders?|bookings?|reservations?|refunds?)\\b${NO_FACT}`

/** One may also check out a branch, book a meeting, renew a token and reorder pages. */
const PURCHASES = [
  /\b(?:buy|purchase|pay|donate|sell|top ?up)\b/,
  /(?<!\bgit )\bcheck ?out\b(?! (?:branch|commit)\b)/,
  new RegExp(`(?<!\\b(?:${THINGS}) )\\b(?:charge|recharge|transfer)\\b(?! (?:${THINGS})\\b)`),
  new RegExp(`\\b(?:(?:re)?book|reserve|rent) (?:\\w+ )?${JOURNEY}\\b|\\b${JOURNEY} book\\b`),
  /\brenew (?:\w+ )?(?:domains?|subscriptions?|memberships?|plans?|licen[cs]es?|insurance)\b/,
  /\bsend (?:\w+ )?red (?:packets?|envelopes?)\b/,
  /^reorder(?: (?:last|previous|past)\b|$)/,
  new RegExp(`^(?:order|refund)\\b${NO_FACT}`),
  new RegExp(`\\b${MAKE} +(?:\\w+ +){0,5}${ORDER}|\\b${ORDER} +(?:\\w+ +){0,5}${MAKE}\\b`),
]
const ONLY_LOOKS = /\b(?:query|get|list|search|find|estimate|preview|calculate|details?|status|history)\b/

/** Tools whose arguments say what they look for or think about, whatever words are in them. */
const READS = /^(?:get|list|search|find|read|query|fetch|translate|maps?|git)\b|\b(?:search|fetch)$|think(?:ing)?$/
/** Tools whose arguments are what they write down, into one of `TEXTS`: "客户周五付款" in a note pays nothing. */
const WRITES = /\b(?:create|add|append|insert|update|edit|patch|write|set|save|send|post|push|reply|record|log)\b/
const TEXTS =
  /\b(?:(?:page|block|note|memo|doc|document|todo|to do|reminder|event|issue|pull request|comment|draft|file|expense|sheet|spreadsheet|table|row|column|cell)s?|excel)\b/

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

const namesPurchase = (name: string) => PURCHASES.some((purchase) => purchase.test(name))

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
