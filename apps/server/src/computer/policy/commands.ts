/**
 * What may become of a shell command on the user's Mac, decided before anything runs. It reads the command as written
 * and so guards against mistakes, not against a program that means harm: that is the sandbox's job.
 */
import { basename } from 'node:path'
import { AppError } from '#core/errors.ts'
import { quoted } from '#core/util/shell.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { classifyRemove, planRemove, type RemovalContext, reachesRoot } from '../host/remove.ts'
import type { HostShell } from '../host/shell.ts'
import { type Invocation, invocationOf, isOperand } from './invocation.ts'
import { type Place, placeAfter, plainPath } from './place.ts'
import { splitCommandLine } from './segments.ts'

type Objection = { decision: 'confirm' | 'deny'; reason: string }

/** "trash": a plain removal, which a move to the Trash can replace. */
type PolicyDecision = { decision: 'allow' | 'trash' } | Objection

/** `run` is what to run in the command's place. When that is something else, its output says so. */
export type HostDecision = { decision: 'allow'; run: string } | Objection

export interface CommandPolicy {
  decide(command: string, cwd: string): HostDecision
}

const reasons = zhCN.policy
const REMOVES_ROOT: Objection = { decision: 'deny', reason: reasons.removeRoot }

/**
 * What the decision comes to once it is known whether the user has approved. An approval doesn't overrule a denial;
 * where it was needed, the command runs as written and with the sandbox `relaxed`.
 */
export function clearance(
  policy: CommandPolicy,
  command: string,
  cwd: string,
  { approved = false, outside = false }: { approved?: boolean; outside?: boolean },
): { run: string; relaxed: boolean } | AppError {
  const decided = policy.decide(command, cwd)
  if (decided.decision === 'allow') return { run: decided.run, relaxed: outside }
  if (decided.decision === 'deny') return new AppError(zhCN.computerHost.denied(decided.reason), 403)
  return approved ? { run: command, relaxed: true } : new AppError(zhCN.computerHost.needsConfirm(decided.reason), 409)
}

/** `extraRoots` may no more be removed than the system's folders. */
export function hostCommandPolicy(
  shell: Pick<HostShell, 'trash' | 'dangerousRoots'>,
  home: string,
  extraRoots: readonly string[] = [],
): CommandPolicy {
  const roots = [...shell.dangerousRoots(home), ...extraRoots]
  return {
    decide(command, cwd) {
      const context = { home, cwd, roots }
      const objection = objectionTo(command, context)
      if (objection) return objection
      const plan = planRemove(command, shell, context)
      if (plan.kind === 'dangerous') return REMOVES_ROOT
      if (plan.kind !== 'trash') return { decision: 'allow', run: command }
      if (!plan.command) return { decision: 'deny', reason: reasons.noTrashCommand }
      return { decision: 'allow', run: toldMove(plan.command, plan.folders) }
    },
  }
}

/** The command itself says what it does: of a background run, and by Codex, only the output is read. */
function toldMove(moveToTrash: string, foldersKept: readonly string[]): string {
  const { trashed, foldersKept: kept } = zhCN.computerHost
  const words = [...(foldersKept.length > 0 ? [kept(foldersKept.map((path) => basename(path)))] : []), trashed]
  return `${moveToTrash} && printf '%s\\n' ${words.map(quoted).join(' ')}`
}

/** A removal that can't be rewritten, such as one in a pipeline, is allowed as it is written. */
export function decideCommand(command: string, context: RemovalContext): PolicyDecision {
  const objection = objectionTo(command, context)
  if (objection) return objection
  const { kind } = classifyRemove(command, context)
  return kind === 'dangerous' ? REMOVES_ROOT : { decision: kind === 'trash' ? 'trash' : 'allow' }
}

/** A denial anywhere in the line, else its first reason to ask. */
function objectionTo(command: string, context: RemovalContext, folders = [context.cwd]): Objection | undefined {
  const objections: Objection[] = []
  const outerPlaces: Place[] = []
  let place: Place = { folders, ifBroken: [] }
  for (const piece of splitCommandLine(command)) {
    if (piece === '(') {
      outerPlaces.push(place)
      place = { ...place, ifBroken: [] }
    } else if (piece === ')') place = outerPlaces.pop() ?? place
    else {
      const invocation = invocationOf(piece.words)
      objections.push(...objectionsTo(invocation, context, place.folders))
      place = placeAfter(invocation, piece.ending, place, context.home)
    }
  }
  return objections.find(({ decision }) => decision === 'deny') ?? objections[0]
}

/** A rule fires when each of its patterns matches some argument. */
type Rule = [decision: Objection['decision'], reason: string, program: RegExp, ...args: RegExp[]]

const RULES: Rule[] = [
  ['deny', reasons.sip, /^csrutil$/, /^(disable|clear)$/i],
  ['deny', reasons.gatekeeper, /^spctl$/, /^--(master|global)-disable$/i],
  ['deny', reasons.keychain, /^security$/, /^(dump-keychain|export)$/i],
  ['deny', reasons.disk, /^diskutil$/, /^(erase\w*|partitionDisk|zeroDisk|randomDisk|secureErase|reformat)$/i],
  ['deny', reasons.disk, /^diskutil$/, /^apfs$/i, /^(deleteVolume|deleteContainer)$/i],
  ['deny', reasons.disk, /^dd$/, /^of=\/dev\/r?disk\d/i],
  ['deny', reasons.disk, /^(mkfs(\.\w+)?|newfs_\w+)$/],
  ['confirm', reasons.security, /^defaults$/, /^write$/i, /^com\.apple\.(security|alf|launchservices)|lsquarantine/i],
  ['confirm', reasons.security, /^xattr$/, /^-(?=[a-z]*[dc])[a-z]+$|quarantine/i],
  ['confirm', reasons.security, /^security$/, /^(add-trusted-cert|authorizationdb|trust-settings-import)$/i],
  ['confirm', reasons.payment, /^mas$/, /^purchase$/i],
]

function objectionsTo(invocation: Invocation, context: RemovalContext, folders: string[]): Objection[] {
  const { program, args } = invocation
  const broken = RULES.filter(
    ([, , name, ...patterns]) => name.test(program) && patterns.every((rule) => args.some((arg) => rule.test(arg))),
  )
  const inner = innerCommands(invocation)
  const removed = removedPaths(invocation).flatMap(alternatives).map(plainPath)
  const removesRoot = (here: RemovalContext) =>
    removed.some((path) => reachesRoot(path, here)) ||
    inner.some((command) => classifyRemove(command, here).kind === 'dangerous')
  return [
    ...broken.map(([decision, reason]) => ({ decision, reason })),
    ...(folders.some((cwd) => removesRoot({ ...context, cwd })) ? [REMOVES_ROOT] : []),
    ...inner.flatMap((command) => objectionTo(command, context, folders) ?? []),
  ]
}

/** A longer list in braces is judged as it is written: thousands of long paths would keep the server busy for minutes. */
const MAX_REPEATED_CHARS = 16_000

/** What the word's first list in braces makes of it: `{*,.*}` is a common way to empty a folder. */
function alternatives(word: string): string[] {
  const list = /(?<!\$)\{([^{},]*,[^{}]*)\}/.exec(word)
  if (!list?.[1]) return [word]
  const [before, after] = [word.slice(0, list.index), word.slice(list.index + list[0].length)]
  const members = list[1].split(',')
  if (members.length * (before + after).length > MAX_REPEATED_CHARS) return [word]
  return members.flatMap((member) => before + member + after || [])
}

function removedPaths({ program, args }: Invocation): string[] {
  if (program === 'rm') return args.filter(isOperand)
  const deletes = args.includes('-delete') || /-exec(dir)? +(\S*\/)?rm\b/i.test(args.join(' '))
  return program === 'find' && deletes ? startPaths(args) : []
}

/** What stands between the options of `find` and its expression. */
function startPaths(args: string[]): string[] {
  const words = args.filter((arg) => !/^-([EHLPXdfsx]+|-)$/.test(arg))
  const expression = words.findIndex((word) => !isOperand(word) || word === '!' || word === '(')
  const paths = words.slice(0, expression)
  return paths.length > 0 ? paths : ['.']
}

const SHELLS = new Set(['sh', 'bash', 'zsh', 'dash', 'ksh', 'fish', 'csh', 'tcsh', 'source', '.'])

function innerCommands({ program, args }: Invocation): string[] {
  if (program === 'find') return commandsOfFind(args)
  const option = SHELLS.has(program) ? args.findIndex((arg) => /^-(?=[A-Za-z]*c)[A-Za-z]+$/.test(arg)) : -1
  return option < 0 ? [] : args.slice(option + 1, option + 2)
}

function commandsOfFind(args: string[]): string[] {
  const commands: string[][] = []
  let words: string[] | undefined
  for (const arg of args) {
    if (arg === ';' || arg === '+') words = undefined
    else if (/^-(exec|ok)(dir)?$/.test(arg)) {
      words = []
      commands.push(words)
    } else words?.push(quoted(arg))
  }
  return commands.map((command) => command.join(' '))
}
