import { existsSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'

/** Long enough to hold a pass of maintenance. */
const IDLE_SECONDS = 60
const TICKS_PER_SECOND = 100

/** What a process takes of the machine while nobody asks it anything. */
export async function idleUse(pid: number | undefined): Promise<string> {
  if (!existsSync(`/proc/${pid}`)) return 'measured on Linux only'
  const cpuSeconds = () => {
    const [user, system] = readFileSync(`/proc/${pid}/stat`, 'utf8').replace(/.*\) /, '').split(' ').slice(11)
    return (Number(user) + Number(system)) / TICKS_PER_SECOND
  }
  const before = cpuSeconds()
  await sleep(IDLE_SECONDS * 1000)
  const percent = ((cpuSeconds() - before) / IDLE_SECONDS) * 100
  const kilobytes = Number(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1])
  return `${Math.round(kilobytes / 1024)} MB resident, ${percent.toFixed(1)}% of one core`
}
