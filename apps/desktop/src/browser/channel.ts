/** What the app and the companion extension agree on. */
import { type ExtensionInfo, VERSION as PACKAGE_VERSION, type ToolResult } from '@assistant/browser-cu'
import { isRecord, parseJson } from '@assistant/server/core/util/json'

export type Log = (line: string) => void

export const HOST_NAME = 'com.orvanel.tamsk.browser'
/** Chrome derives it from the `key` in the extension's manifest. */
export const EXTENSION_ID = 'pahcpbjjloajcbinkpbfafgiapdlljlo'
export const EXTENSIONS_PAGE = 'chrome://extensions/'
export const EXTENSION_PAGE = `${EXTENSIONS_PAGE}?id=${EXTENSION_ID}`
export const CHROME_BUNDLE_ID = 'com.google.Chrome'
export const PROTOCOL = 1

const ADAPTER_REVISION = 10
/** The version that the extension must report. */
export const VERSION = productExtensionVersion(PACKAGE_VERSION)

/** The time limit for what the extension answers from memory. */
export const QUICKLY = { timeoutMs: 1500 }

export const RUN_STOPPED = '浏览器任务已停止'
export const SERVICE_CLOSED = '浏览器服务已关闭'

const LOSS_CODE =
  /^(connection_lost_reconnect_required|native_(connection_lost|connection_replaced|not_connected|reply_timeout))$/

function productExtensionVersion(version: string): string {
  return `${version}.${ADAPTER_REVISION}`
}

export function compatible(info: ExtensionInfo | undefined): boolean {
  return info?.extensionId === EXTENSION_ID && info.version === VERSION && info.protocol === PROTOCOL
}

export function firstText({ content }: ToolResult): string | undefined {
  return content.find((part) => part.type === 'text')?.text
}

/** The JSON object that a browser tool answers; an empty one for any other text. */
export function answerOf(result: ToolResult): Record<string, unknown> {
  const value = parseJson(firstText(result) ?? '')
  return isRecord(value) ? value : {}
}

/** The result with more members in its JSON object. */
export function withMembers(result: ToolResult, members: object): ToolResult {
  const text = JSON.stringify({ ...answerOf(result), ...members })
  return { ...result, content: [{ type: 'text', text }, ...result.content.filter((part) => part.type !== 'text')] }
}

/** Whether the step ran into a lost connection. */
export function reportsLoss(result: ToolResult): boolean {
  const { error, code, observationError } = answerOf(result)
  const reasons = [error, code, isRecord(observationError) && observationError.error]
  return reasons.some((reason) => typeof reason === 'string' && LOSS_CODE.test(reason))
}
