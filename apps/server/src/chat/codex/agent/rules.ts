/** What the policy says to a command or a file change. Whatever it forbids fails with a `Denial`. */
import { resolve } from 'node:path'
import { quoted } from '#core/util/shell.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { PolicyDecision } from '../host-policy.ts'
import { Denial, type HostAccess } from './host-access.ts'

type Ruling =
  | { verdict: 'allow' }
  /** `run` may take the command's place: it moves to the Trash what that would have removed. */
  | { verdict: 'rewrite'; run: string; cwd: string }
  | { verdict: 'confirm'; reason: string; cwd: string }

export interface FileChange {
  path: string
  deletes: boolean
}

export async function ruleOnCommand(access: HostAccess, command: string, folder: string): Promise<Ruling> {
  const { policy, dangerousRoots: roots } = access
  const { home } = policy
  // Codex types into a running program without asking anybody.
  if (opensShell(command)) throw new Denial('打开 shell 再输入命令的话，那些命令没有经过安全检查。请直接执行每条命令。')
  const cwd = await access.check(folder)
  const onHost = await policy.commandDecision(command, folder)
  if (!onHost) throw new Denial(zhCN.computerHost.protectedPath(folder))

  const decision = policy.decideCommand(command, { home, cwd, roots })
  if (decision.decision !== 'deny') {
    const paths = pathWords(command).map((word) => resolve(folder, policy.expandHome(word, home)))
    for (const path of paths.filter(({ length }) => length <= MAX_PATH_LENGTH)) await access.check(path)
  }
  if (decision.decision !== 'trash') return rulingOf(decision, cwd)

  return onHost.decision === 'allow' && onHost.run ? { verdict: 'rewrite', run: onHost.run, cwd } : mustAsk(onHost, cwd)
}

export async function ruleOnChanges(access: HostAccess, changes: FileChange[], folder: string): Promise<Ruling> {
  const { policy, dangerousRoots: roots } = access
  const { home } = policy
  const cwd = await access.check(folder)
  if (changes.length === 0) throw new Denial('这次文件修改没有写明路径，没有执行。')
  for (const { path, deletes } of changes) {
    if (deletes && policy.reachesRoot(path, { home, cwd: folder, roots })) throw new Denial(zhCN.policy.removeRoot)
    await access.check(resolve(folder, policy.expandHome(path, home)), { insideRoots: true })
  }

  // The policy knows commands only. This one is never run.
  const removals = changes.filter(({ deletes }) => deletes).map(({ path }) => `find ${quoted(path)} -delete`)
  if (removals.length === 0) return { verdict: 'allow' }
  return rulingOf(policy.decideCommand(removals.join('; '), { home, cwd, roots }), cwd)
}

export function changesOfPatch(patch: string): FileChange[] {
  return patch.split('\n').flatMap((line) => {
    const [, operation, path] = /^\*\*\* (Add File|Update File|Delete File|Move to): (.+)$/s.exec(line) ?? []
    return path ? [{ path: path.trim(), deletes: operation === 'Delete File' }] : []
  })
}

export function patchOfChanges(changes: FileChange[]): string {
  return changes.map(({ path, deletes }) => `*** ${deletes ? 'Delete' : 'Update'} File: ${path}`).join('\n')
}

function rulingOf(decision: PolicyDecision, cwd: string): Ruling {
  return decision.decision === 'allow' ? { verdict: 'allow' } : mustAsk(decision, cwd)
}

function mustAsk({ decision, reason = zhCN.policy.complexRemove }: PolicyDecision, cwd: string): Ruling {
  if (decision === 'deny') throw new Denial(reason)
  return { verdict: 'confirm', reason, cwd }
}

/** Whether it ends with a shell that is given neither a script nor a command, nor gets them through a pipe. */
function opensShell(command: string): boolean {
  const [last = '', operator] = command
    .replace(CONTINUED_LINE, '$1')
    .trimEnd()
    .split(/([;&|(\n]+)/)
    .reverse()
  return operator !== '|' && OPEN_SHELL.test(last)
}

/** A line break behind a backslash that no other one escapes. */
const CONTINUED_LINE = /(?<!\\)((?:\\\\)*)\\\n/g
const OPEN_SHELL = /^\s*((exec|env|sudo|command)\s+)*(\S*\/)?([dkz]?sh|bash|fish|t?csh)(\s+-(?!\w*c\b)\S+)*$/

/** No program opens a longer one: it is a text that a command writes into a file. */
const MAX_PATH_LENGTH = 4096

function pathWords(command: string): string[] {
  return (command.match(/'[^']*'|"[^"]*"|\S+/g) ?? [])
    .map((word) => word.replace(/^(>>?|<|--?[\w-]+=)/, '').replace(/^['"]|['"]$/g, ''))
    .filter((word) => /^(~|\$HOME|\.env$)|\//.test(word) && !/^https?:\/\//.test(word) && word !== '/dev/null')
}
