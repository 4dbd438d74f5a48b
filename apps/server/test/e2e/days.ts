/** A server that is started on days of the test's choosing, with a model that has a script for each of its roles. */
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Answer, ProviderRequest } from '../provider.ts'
import { model, newInstallation, startAndSignIn, type User } from './user.ts'

/** For `expect.poll`: slow enough for the server's request limit. */
export const PATIENTLY = { timeout: 120_000, interval: 500 }

const ROLES = ['chat', 'result', 'task', 'checkIn', 'extraction', 'lessons', 'consolidation', 'other'] as const
type Role = (typeof ROLES)[number]

export async function daysWithAModel(env: Record<string, string> = {}) {
  const byRole = <T>() => Object.fromEntries(ROLES.map((role) => [role, [] as T[]])) as Record<Role, T[]>
  /** What the model says next. Without anything queued it has nothing to add. */
  const says = byRole<Answer | string>()
  const asked = byRole<ProviderRequest>()
  const provider = await model((request) => {
    const role = roleOf(request)
    asked[role].push(request)
    return says[role].shift() ?? (role === 'checkIn' ? zhCN.checkIn.silent : '{"ideas":[]}')
  })
  const installation = await newInstallation({ ...provider.env, ...env, TZ: 'Asia/Shanghai' })

  /** `time` is local, as "06-10T09:30", in the year 2030. The server before must have ended. */
  function startAt(time: string): Promise<User> {
    const clock = {
      CLOCK_STARTS_AT: `2030-${time}:00+08:00`,
      NODE_OPTIONS: `--import=${new URL('shifted-clock.ts', import.meta.url)}`,
    }
    return startAndSignIn({ ...installation, env: { ...installation.env, ...clock } })
  }
  return { says, asked, startAt }
}

function roleOf({ body: { messages, tools = [] } }: ProviderRequest): Role {
  const offers = (name: string) => tools.some((tool) => tool.function.name === name)
  if (offers('send_message')) return 'result'
  if (offers('finish_task')) return 'task'
  if (tools.length > 0) return 'chat'

  const { extract, lessons, consolidate } = zhCN.memory
  const name = zhCN.agents.defaultName
  const system = String(messages[0]?.content)
  if (system.includes(zhCN.checkIn.system)) return 'checkIn'
  if (system === extract.system(name)) return 'extraction'
  if (system === lessons.system(name)) return 'lessons'
  return system === consolidate.system(name) ? 'consolidation' : 'other'
}
