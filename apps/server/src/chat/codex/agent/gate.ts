/**
 * Decides each of Codex's commands and file changes once. Codex asks in two ways, often both for one item: through the
 * hook before it runs a tool, and with an approval request of its own.
 */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { maybe } from '#core/util/schema.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { commandSchema } from '../protocol.ts'
import type { Approvals } from './approvals.ts'
import { Denial, hostAccess } from './host-access.ts'
import { type FileChange, patchOfChanges, ruleOnChanges, ruleOnCommand } from './rules.ts'
import type { RunScope } from './scope.ts'

interface ToolUse {
  itemId: string | undefined
  /** The Codex thread, where it isn't the run's. */
  threadId?: string
  /** A command line, or the text of a patch. */
  command: string
  cwd: string | undefined
  /** What a patch changes. Absent for a command. */
  changes?: FileChange[]
  /** Whether Codex can be given another command line to run instead. */
  rewritable?: boolean
  /** Whether it comes from an approval request rather than from the hook. */
  requested?: boolean
}

type Decision = { allowed: true; run?: string } | { allowed: false; reason: string }

const changesSchema = z.union([
  z
    .array(z.object({ path: z.string(), kind: maybe(z.unknown()) }))
    .transform((list) => list.map(({ path, kind }) => ({ path, deletes: kind === 'delete' }))),
  z
    .record(z.string(), z.object({ type: maybe(z.unknown()) }))
    .transform((map) => Object.entries(map).map(([path, { type }]) => ({ path, deletes: type === 'delete' }))),
])

const requestSchema = z.object({
  itemId: maybe(z.string()),
  cwd: maybe(z.string()),
  command: maybe(commandSchema),
  changes: maybe(changesSchema),
})

export class Gate {
  readonly #scope: RunScope
  readonly #approvals: Pick<Approvals, 'refusalOf'>
  readonly #decided = new Map<string, { use: ToolUse; decision: Promise<Decision> }>()

  constructor(scope: RunScope, approvals: Pick<Approvals, 'refusalOf'>) {
    this.#scope = scope
    this.#approvals = approvals
  }

  /** May wait for the user. An item's decision is remembered, but never stands for another command with its id. */
  decide(use: ToolUse): Promise<Decision> {
    const itemId = use.itemId || randomUUID()
    const before = this.#decided.get(itemId)
    if (before?.use.command === use.command && before.use.cwd === use.cwd) return before.decision
    const decision = this.#decideAnew(itemId, use)
    this.#decided.set(itemId, { use, decision })
    return decision
  }

  async answerCommandRequest(params: unknown): Promise<object> {
    const { itemId, command, cwd } = requestSchema.parse(params)
    return this.#answer(itemId && command ? { itemId, command, cwd } : undefined)
  }

  async answerFileChangeRequest(params: unknown): Promise<object> {
    const { itemId, changes = [], cwd } = requestSchema.parse(params)
    return this.#answer(itemId ? { itemId, command: patchOfChanges(changes), cwd, changes } : undefined)
  }

  /**
   * A request words its item otherwise than the hook did (wrapped in a shell, rewritten), so for the hook's decision
   * only the id counts. An earlier request's stands only while this one names nothing else.
   */
  async #answer(use: (ToolUse & { itemId: string }) | undefined): Promise<object> {
    if (!use) return { decision: 'decline' }
    const before = this.#decided.get(use.itemId)
    const stands = before && !(before.use.requested && use.command)
    const decision = await (stands ? before.decision : this.decide({ ...use, requested: true }))
    const allowed = decision.allowed && (decision.run === undefined || isAbout(use.command, decision.run))
    return { decision: allowed && !this.#scope.signal.aborted ? 'accept' : 'decline' }
  }

  async #decideAnew(itemId: string, { threadId, command, cwd, changes, rewritable }: ToolUse): Promise<Decision> {
    const { runtime, options } = this.#scope
    try {
      const access = await hostAccess(runtime.services)
      const folder = cwd || runtime.workspace()
      const ruling = await (changes ? ruleOnChanges(access, changes, folder) : ruleOnCommand(access, command, folder))
      if (ruling.verdict === 'allow') return { allowed: true }
      if (ruling.verdict === 'rewrite' && rewritable) return { allowed: true, run: ruling.run }

      // A removal that can't be turned into a move to the Trash is for good, so the user is asked.
      const why = ruling.verdict === 'confirm' ? ruling.reason : zhCN.policy.complexRemove
      const question = { itemId, threadId, command, cwd: ruling.cwd, reason: zhCN.computerHost.confirmApproval(why) }
      const refusal = await this.#approvals.refusalOf(options.native, question)
      return refusal === undefined ? { allowed: true } : { allowed: false, reason: refusal }
    } catch (error) {
      if (error instanceof Denial) return { allowed: false, reason: error.message }
      throw error
    }
  }
}

/** Whether Codex has taken over the command that it was given instead. It quotes that anew, for the shell around it. */
function isAbout(requested: string, given: string): boolean {
  const unquoted = (command: string) => command.replaceAll(/['"\\]/g, '')
  return unquoted(requested).includes(unquoted(given))
}
