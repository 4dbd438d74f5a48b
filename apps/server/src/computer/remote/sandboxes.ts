/** The little that the remote desktop needs of its provider, and how E2B's library does it. */
import type { Sandbox as E2BSandbox } from '@e2b/desktop'
import { abortable } from '#core/util/abort.ts'
import { RESOLUTION } from './desktop-action.ts'

/** All calls fail as the provider does. */
export interface Sandboxes {
  find(labels: Record<string, string>): Promise<{ id: string; running: boolean } | undefined>
  create(labels: Record<string, string>): Promise<Sandbox>
  /** Boots one that is paused, and puts off the time at which it pauses by itself. */
  resume(id: string): Promise<Sandbox>
  /** Keeps its disk, and none of its processes. */
  pause(id: string): Promise<void>
}

export interface Sandbox {
  readonly id: string
  /** The exit code of a bash script. Fails when the signal aborts or the connection breaks; the script may run on. */
  run(script: string, streams: Streams): Promise<number>
  /** Starts serving the screen under a new password, which the address holds. */
  openView(): Promise<string>
}

interface Streams {
  input?: string
  stdout(chunk: Uint8Array): void
  stderr(chunk: Uint8Array): void
  signal: AbortSignal
}

export const DISPLAY = ':0'
/** No command takes as long. */
const IDLE_MS = 30 * 60_000
const INPUT_CHUNK_BYTES = 1_048_576

const library = () => import('@e2b/desktop')

export function e2bSandboxes(template: string, apiKey: string | undefined): Sandboxes {
  return {
    async find(metadata) {
      const { Sandbox } = await library()
      // The oldest: should there ever be two, always the same workspace.
      const [found] = await Sandbox.list({ apiKey, query: { metadata }, order: 'asc' }).nextItems()
      return found && { id: found.sandboxId, running: found.state === 'running' }
    },

    async create(metadata) {
      const { Sandbox } = await library()
      const created = await Sandbox.create(template, {
        apiKey,
        metadata,
        resolution: [RESOLUTION.width, RESOLUTION.height],
        timeoutMs: IDLE_MS,
        // Otherwise it is killed at its time limit, and the workspace with it.
        lifecycle: { onTimeout: { action: 'pause', mode: 'filesystem' } },
      })
      return adapt(created)
    },

    async resume(id) {
      const { Sandbox } = await library()
      return adapt(await Sandbox.connect(id, { apiKey, timeoutMs: IDLE_MS }))
    },

    async pause(id) {
      const { Sandbox } = await library()
      await Sandbox.pause(id, { apiKey, mode: 'filesystem' })
    },
  }
}

function adapt(sandbox: E2BSandbox): Sandbox {
  return {
    id: sandbox.sandboxId,

    async run(script, { input = '', stdout, stderr, signal }) {
      const { CommandExitError } = await library()
      signal.throwIfAborted()
      const command = await sandbox.commands.run(script, {
        background: true,
        envs: { DISPLAY },
        stdin: input !== '',
        retainOutput: false,
        timeoutMs: 0,
        signal,
        onStdout: (text) => stdout(Buffer.from(text)),
        onStderr: (text) => stderr(Buffer.from(text)),
      })
      try {
        const bytes = Buffer.from(input)
        for (let sent = 0; sent < bytes.length; sent += INPUT_CHUNK_BYTES) {
          await command.sendStdin(bytes.subarray(sent, sent + INPUT_CHUNK_BYTES), { signal })
        }
        return (await abortable(command.wait(), signal)).exitCode
      } catch (error) {
        if (error instanceof CommandExitError) return error.exitCode
        throw error
      } finally {
        await command.disconnect()
      }
    },

    async openView() {
      // The address is public.
      await sandbox.stream.start({ requireAuth: true })
      return sandbox.stream.getUrl({ authKey: sandbox.stream.getAuthKey() })
    },
  }
}
