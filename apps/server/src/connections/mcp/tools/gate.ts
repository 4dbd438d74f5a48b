/** Which calls of MCP tools need the user's approval: orders, payments, security settings, and what destroys. */
import { decideBrowserAction } from '#computer/policy/steps.ts'
import { isRecord } from '#core/util/json.ts'
import type { McpTool } from '../hub/types.ts'

type Arguments = Record<string, unknown>

const ORDERS = /\b(?:(?:create|place|submit|confirm) +order|order +(?:create|place|submit|confirm)|pay|check ?out)\b/
const ONLY_LOOKS = /\b(?:query|get|list|search|find|estimate|preview|calculate|detail|status|history)\b/

const DELETES_FILES = /^(?:delete|remove) (?:files?|directory|directories|folders?)$/
const FILE_OPERATIONS = /^(?:file|filesystem|file system) operations?$/
const NAMES_FILES = /^(?:paths?|(?:file|directory|folder) (?:paths?|ids?))$/

export function needsApproval(tool: McpTool, args: Arguments): boolean {
  const name = wordsOf(tool.tool)
  if (tool.destructive && !isPlainFileDeletion(name, tool, args)) return true
  if (ORDERS.test(name) && !ONLY_LOOKS.test(name)) return true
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
function wordsOf(name: string): string {
  return name
    .replace(/([a-z0-9])([A-Z])/g, '$1 $2')
    .replace(/[_.-]/g, ' ')
    .toLowerCase()
}
