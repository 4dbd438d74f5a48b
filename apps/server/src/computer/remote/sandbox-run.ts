import { quoted } from '#core/util/shell.ts'
import { localTimeZone } from '#core/util/time.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { CommandResult } from '../service/backend.ts'
import { joinLines } from '../service/receipts.ts'
import { computerOutput, MAX_OUTPUT_BYTES } from '../service/remote.ts'
import type { RunOptions } from './running.ts'
import type { Sandbox } from './sandboxes.ts'

const texts = zhCN.computerErrors

/** Runs a program in a sandbox. Never fails: a broken connection is an interruption, since it may have run. */
export async function runIn(sandbox: Sandbox, argv: string[], options: RunOptions): Promise<CommandResult> {
  const { input, signal } = options
  const output = computerOutput(options.outputLimit)
  const timeLimit = AbortSignal.timeout(options.timeoutMs)
  // What isn't kept crosses the internet all the same.
  const flood = new AbortController()
  let received = 0
  const counted = (sink: (chunk: Uint8Array) => void) => (chunk: Uint8Array) => {
    sink(chunk)
    received += chunk.length
    if (received > MAX_OUTPUT_BYTES) flood.abort()
  }

  try {
    // In the early morning the provider's clock still shows the day before.
    const exitCode = await sandbox.run(`TZ=${quoted(localTimeZone())} exec ${argv.map(quoted).join(' ')}`, {
      input,
      stdout: counted(output.stdout),
      stderr: counted(output.stderr),
      signal: AbortSignal.any([timeLimit, flood.signal, ...(signal ? [signal] : [])]),
    })
    return { ...output.finish(), exitCode }
  } catch {
    const result = output.finish()
    if (signal?.aborted) return { ...result, interrupted: true }
    if (timeLimit.aborted) return { ...result, timedOut: true }
    const why = flood.signal.aborted ? texts.outputOverflow : texts.unreachable
    return { ...result, interrupted: true, stderr: joinLines(result.stderr, why) }
  }
}
