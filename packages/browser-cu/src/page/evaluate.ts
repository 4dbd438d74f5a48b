import type { Tab } from './tab.ts'

interface Evaluation {
  result: { objectId?: string; value?: unknown }
  exceptionDetails?: { text: string; exception?: { description?: string } }
}

const CALL_OR_COPY = 'function (arg) { return typeof this === "function" ? this(arg) : this }'

/**
 * The value of a script in the tab's page. When that is a function, its result for `arg`: the page library wouldn't
 * call one that it is given as text.
 */
export async function evaluate(tab: Pick<Tab, 'send'>, script: string, arg: unknown): Promise<unknown> {
  const run = async (method: string, params: object) => {
    const { result, exceptionDetails: thrown } = await tab.send<Evaluation>(method, { ...params, awaitPromise: true })
    if (thrown) throw new Error(`脚本出错：${thrown.exception?.description ?? thrown.text}`)
    return result
  }
  const expression = /^\s*(async\s+)?function\s*\w*\s*\([\s\S]*\}\s*$/.test(script) ? `(${script})` : script
  const { objectId, value } = await run('Runtime.evaluate', { expression })
  if (!objectId) return value
  try {
    const call = { objectId, functionDeclaration: CALL_OR_COPY, arguments: [{ value: arg }], returnByValue: true }
    return (await run('Runtime.callFunctionOn', call)).value
  } finally {
    tab.send('Runtime.releaseObject', { objectId }).catch(() => {})
  }
}
