/**
 * A stand-in for the product host, with just what the self-test asks of one: a screenshot that comes from a child
 * process, which runs from the first call until the agent is finished. It is run from a copy, so it imports no module
 * of ours.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'

const ONE_PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
const BRIDGE = `process.stdin.on('data', () => process.stdout.write('${ONE_PIXEL}'))`

export function createProductCu() {
  let bridge: ChildProcessWithoutNullStreams | undefined

  async function finish() {
    bridge?.kill()
    bridge = undefined
  }

  return {
    list: async () => ({ tools: [{ name: 'computer_screenshot', inputSchema: { type: 'object', properties: {} } }] }),
    async call() {
      bridge ??= spawn(join(import.meta.dirname, 'runtime', 'node'), ['-e', BRIDGE])
      bridge.stdin.write('\n')
      const [picture] = await once(bridge.stdout, 'data')
      return { content: [{ type: 'image', data: String(picture), mimeType: 'image/png' }] }
    },
    finish,
    close: finish,
  }
}
