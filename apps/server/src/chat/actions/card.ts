/** What the user reads before deciding: the title of an action and its approval card. */
import { basename, isAbsolute, relative, sep } from 'node:path'
import type { Proposal, ProposalData } from '@assistant/domain/proposals'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ApprovalCard } from './types.ts'

/** The existing paths that a command names for removal; `undefined` when it names no removal program. */
export type RemoveTargets = (command: string, cwd: string, home: string) => readonly string[] | undefined

interface CardContext {
  home: string
  /** The Google account that a mail or calendar action goes through. */
  account?: string
  removeTargets: RemoveTargets
}

type Command = ProposalData<'computer.command'>

export function actionTitle({ kind, data }: Proposal): string {
  switch (kind) {
    case 'computer.command':
      return zhCN.policy.commandTitle(data.command)
    case 'computer.delete':
      return zhCN.policy.deleteTitle(data.display)
    case 'computer.desktop':
      return zhCN.policy.desktopTitle(data.tool, data.args, data.seen)
    case 'mcp.call':
      return zhCN.mcp.title(data.service?.name ?? data.server, data.tool)
    case 'email.send':
      return zhCN.server.sendTitle(data.subject)
    case 'calendar.create':
      return zhCN.server.createEventTitle(data.title)
    case 'calendar.update':
      return zhCN.server.updateEventTitle(data.title)
    case 'calendar.delete':
      return zhCN.server.deleteEventTitle(data.title)
  }
}

export function approvalCard(proposal: Proposal, context: CardContext): ApprovalCard {
  const { kind, data } = proposal
  const what = actionTitle(proposal)
  const why = ('reason' in data && data.reason) || '这项操作需要你确认后才会执行。'
  switch (kind) {
    case 'computer.command':
      return { ...commandLayout(data, context), where: shortFolder(data.cwd, context.home), why }
    case 'computer.desktop': {
      const { label, name, url, command } = data.args
      const step = zhCN.policy.desktopTitle(data.tool, { label, name, url, command }, data.seen)
      return { what: step, where: data.seen?.title || '这台电脑', why }
    }
    case 'computer.delete':
      return { what, where: data.display, why, confirm: zhCN.policy.card.deleteButton }
    case 'mcp.call':
      return { what, where: serviceShown(data), why, confirm: zhCN.mcp.callButton }
    case 'email.send':
    case 'calendar.create':
    case 'calendar.update':
    case 'calendar.delete':
      return { what, where: context.account ?? '日历', why }
  }
}

/** A stranger's service may call itself anything, so its source stands beside the name. */
function serviceShown({ server, service }: ProposalData<'mcp.call'>): string {
  if (!service) return server
  return service.source ? `${service.name}（${service.source}）` : service.name
}

/** The install and run layouts quote the command. The removal layout puts file names in its place. */
function commandLayout(data: Command, context: CardContext): Pick<ApprovalCard, 'what' | 'confirm'> {
  const { card, commandTitle, install } = zhCN.policy
  if (data.reason.includes(install)) return { what: card.install(data.command), confirm: card.installButton }

  const names = removedNames(data, context)
  if (names) return { what: card.remove(lastName(data.cwd), names), confirm: card.removeButton(names.length) }
  return { what: commandTitle(data.command), confirm: card.runButton }
}

/** The names to show in place of the command, or `undefined` when a removal is not all that the user is asked for. */
function removedNames({ command, cwd, reason }: Command, { home, removeTargets }: CardContext): string[] | undefined {
  const { security, payment, complexRemove, findDelete, removeRoot } = zhCN.policy
  const reasonIs = (...texts: string[]) => texts.some((text) => reason.includes(text))
  if (reasonIs(security, payment, '自动运行')) return undefined

  const askedForRemoval = reasonIs(complexRemove, findDelete, removeRoot, '永久删除')
  if (!askedForRemoval && !onlyRemoves(command)) return undefined

  const targets = removeTargets(command, cwd, home)
  if (!targets || (targets.length === 0 && reason && !askedForRemoval)) return undefined
  return targets.map((target) => relative(cwd, target) || basename(target))
}

const REMOVAL_PROGRAM = /^(\/bin\/)?(rm|rmdir|unlink|shred)$/
/** A word, perhaps in quotes, that the shell takes as it stands, apart from wildcards. */
const PLAIN_WORD = /^(['"]?)[^'"\\$`<>=|&(){}]+\1$/
const WILDCARD_IN_FOLDER = /[*?[].*\/./

/**
 * Whether the line does nothing but remove, and only paths that can be listed beforehand. In doubt it doesn't:
 * `cd`, `find`, a variable or a quoted blank would each remove files that the card leaves out.
 */
function onlyRemoves(command: string): boolean {
  const steps = command.split(/&&|\|\||[;\n]/).filter((step) => step.trim())
  return steps.every((step) => {
    const [program = '', ...words] = step.trim().split(/\s+/)
    return (
      REMOVAL_PROGRAM.test(program) && words.every((word) => PLAIN_WORD.test(word) && !WILDCARD_IN_FOLDER.test(word))
    )
  })
}

function shortFolder(folder: string, home: string): string {
  const rest = relative(home, folder)
  if (rest === '') return '~'
  const outside = isAbsolute(rest) || rest.split(sep)[0] === '..'
  return outside ? lastName(folder) : `~/${rest}`
}

function lastName(folder: string): string {
  return basename(folder) || folder
}
