import { setTimeout as sleep } from 'node:timers/promises'

/**
 * `spawn` takes this as `detached`: the child then leads a group that holds all it starts. Windows has no such groups.
 */
export const OWN_GROUP = process.platform !== 'win32'

const GRACE_MS = 2000
const POLL_MS = 20

/** Asks the group of such a child to end, and kills what is left of it after a short wait. Never fails. */
export async function endGroup(pid: number | undefined): Promise<void> {
  if (!pid || !signalGroup(pid, 'SIGTERM')) return
  for (let waited = 0; waited < GRACE_MS; waited += POLL_MS) {
    await sleep(POLL_MS)
    if (!signalGroup(pid, 0)) return
  }
  signalGroup(pid, 'SIGKILL')
}

/** `false` when nobody is left to hear it. */
function signalGroup(pid: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(OWN_GROUP ? -pid : pid, signal)
  } catch {
    return false
  }
}
