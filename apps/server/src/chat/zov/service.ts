/**
 * A thread's choice panel: shown, chosen, then retired by the user's next message or replaced by a newer one.
 *
 * The thread's head is the only shared state and changes only by compare-and-swap. A new panel reserves a
 * generation, asks the decision model outside any lock, and commits only if nothing else has touched the head since.
 */
import { randomUUID } from 'node:crypto'
import {
  MAX_COMPARED_OPTIONS,
  MAX_ZOV_OPTIONS,
  type ZovAction,
  type ZovOption,
  type ZovPanel,
  type ZovToolResult,
  zovOptionSchema,
  zovPanelSchema,
} from '@assistant/domain/zov'
import type { Kind, Store } from '#core/db/store.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { head as firstUnits } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { rankZovOptions, type ZovAdapter, type ZovRequest } from './decision.ts'

interface ZovServiceOptions {
  store: Pick<Store, 'get' | 'put' | 'insertIfAbsent' | 'compareAndSwap'>
  adapter: ZovAdapter
  mode: ZovPanel['mode']
}

/** The turn in which a panel is made or a source is read. */
export interface ZovTurn {
  owner: string
  threadId: string
  runId: string
}

export interface PanelRequest {
  /** The turn's latest user message. */
  userMessage?: string
  message: string
  context: string
  title: string
  control: ZovPanel['type']
  multiple?: boolean
  options: OfferedOption[]
  /** Ranks this panel's candidates again; `options` and `multiple` are then not read. */
  refinementPanelId?: string
}

export type OfferedOption = Omit<ZovOption, 'id'> & { id?: string }

interface HeadSnapshot {
  currentPanelId: string
  revision: number
  selectedId: string | null
}

/** The reference of "web" evidence is the page's address, that of "mail" the mail thread's id. */
type EvidenceKind = 'web' | 'mail'

interface Head {
  id: string
  /** Counts reservations and retirements. */
  generation: number
  /** The generation at which the current panel, or its absence, was committed. */
  revision: number
  currentPanelId?: string | null
  /** The recorded choice, as `choiceValue` writes it. */
  selectedId?: string | null
  /** The turn that retired a panel may still refine it. */
  retiredPanelId?: string | null
  retiredTurnId?: string | null
}

interface StoredPanel {
  id: string
  panel: ZovPanel
  /** All options, before ranking and cutting. */
  candidates: ZovOption[]
}

const HEADS: Kind<Head> = 'zov_threads'
const PANELS: Kind<StoredPanel> = 'zov_panels'
const EVIDENCE = 'zov_evidence'
const MAIL_EVIDENCE = 'zov_mail_evidence'

const MAX_RESERVE_TRIES = 20
const MAX_EVIDENCE_TEXT = 30_000

/** Operations fail with messages that are fit for the user and the model. */
export class ZovService {
  readonly mode: ZovPanel['mode']
  readonly #store: ZovServiceOptions['store']
  readonly #adapter: ZovAdapter

  constructor({ store, adapter, mode }: ZovServiceOptions) {
    this.#store = store
    this.#adapter = adapter
    this.mode = mode
  }

  /** Makes the thread's current panel. Losing to a newer panel or user turn is an answer, not a failure. */
  async createPanel(turn: ZovTurn, request: PanelRequest, signal: AbortSignal): Promise<ZovToolResult> {
    const { control, refinementPanelId } = request
    const refined = refinementPanelId ? await this.#refinable(turn, refinementPanelId) : undefined
    const candidates = refined?.candidates ?? request.options.map(withId)
    const multiple = (refined?.panel ?? request).multiple === true
    checkCandidates(candidates, control, multiple)

    const reserved = await this.#reserve(turn, refinementPanelId)
    const selectedId = singleChoice(reserved)
    const decision = await this.#adapter.decide(decisionRequest(request, candidates, selectedId), signal)
    signal.throwIfAborted()
    if (decision.control === 'agent') return this.#commit(turn, reserved, null)
    if (decision.control !== control) throw new Error(zhCN.server.zovUnexpectedControl)

    const ranked = rankZovOptions(candidates, decision)
    const preferred = refined && ranked.find(({ id }) => id === selectedId)
    const panel = zovPanelSchema.parse({
      id: randomUUID(),
      threadId: turn.threadId,
      turnId: turn.runId,
      candidateSetVersion: reserved.generation,
      type: control,
      title: request.title,
      options: control === 'comparison' ? shortlist(ranked, preferred) : ranked,
      ...(preferred && { preferredId: preferred.id }),
      ...(multiple && { multiple }),
      mode: this.mode,
    })
    await this.#store.insertIfAbsent(turn.owner, PANELS, { id: panel.id, panel, candidates })
    signal.throwIfAborted()
    return this.#commit(turn, reserved, panel)
  }

  /** Records the user's choice and answers with the sentence that tells the model. The same choice may come again. */
  async select(owner: string, threadId: string, action: ZovAction): Promise<{ continuation: string; panel: ZovPanel }> {
    if (action.threadId !== threadId) throw new Error(zhCN.server.otherConversation)
    const panel = (await this.#store.get(owner, PANELS, action.panelId))?.panel
    if (panel?.threadId !== threadId || panel.candidateSetVersion !== action.candidateSetVersion) {
      throw new Error(zhCN.server.choiceOutdated)
    }
    const chosen = chosenOptions(panel, action)
    await this.#recordChoice(owner, panel, choiceValue(action))
    return {
      continuation: action.dismiss ? zhCN.chat.choiceDismissed : choiceSentence(panel, chosen),
      panel: action.optionId ? { ...panel, selectedId: action.optionId } : panel,
    }
  }

  /** `undefined` when the thread has no current panel. */
  async headSnapshot(owner: string, threadId: string): Promise<HeadSnapshot | undefined> {
    const head = await this.#head(owner, threadId)
    if (!head?.currentPanelId) return undefined
    return { currentPanelId: head.currentPanelId, revision: head.revision, selectedId: head.selectedId ?? null }
  }

  /** Retires the snapshot's panel for a new user turn. `false` when it was replaced or chosen from meanwhile. */
  async expireIfUnchanged({ owner, threadId, runId }: ZovTurn, snapshot: HeadSnapshot): Promise<boolean> {
    const head = await this.#head(owner, threadId)
    if (!head) return false
    const next = head.generation + 1
    const retired = await this.#swapHead(
      owner,
      threadId,
      { ...snapshot, generation: head.generation },
      {
        generation: next,
        revision: next,
        currentPanelId: null,
        selectedId: null,
        retiredPanelId: snapshot.currentPanelId,
        retiredTurnId: runId,
      },
    )
    return retired !== undefined
  }

  /** The addresses behind a panel that this turn may refine. In live mode only a live panel's have been checked. */
  async candidateSources(turn: ZovTurn, panelId: string): Promise<string[]> {
    const { panel, candidates } = await this.#refinable(turn, panelId)
    if (this.mode === 'live' && panel.mode !== 'live') throw new Error(zhCN.server.choicesUnavailable)
    return [...new Set(candidates.flatMap(({ sources }) => sources.map(({ url }) => url)))]
  }

  /** Notes what the turn has read: a page with its text, or a mail thread. It counts only within that turn. */
  async noteEvidence(turn: ZovTurn, kind: EvidenceKind, reference: string, text = ''): Promise<void> {
    const { owner, threadId, runId } = turn
    const evidence = { id: evidenceId(turn, kind, reference), threadId, runId, kind, reference }
    if (kind === 'web') {
      await this.#store.put(owner, EVIDENCE, { ...evidence, text: firstUnits(text, MAX_EVIDENCE_TEXT) })
    } else {
      await this.#store.insertIfAbsent(owner, EVIDENCE, evidence)
      await this.#store.insertIfAbsent(owner, MAIL_EVIDENCE, { id: `${threadId}:${runId}` })
    }
  }

  async hasEvidence(turn: ZovTurn, kind: EvidenceKind, reference: string): Promise<boolean> {
    return (await this.#evidence(turn, kind, reference)) !== undefined
  }

  async evidenceText(turn: ZovTurn, kind: EvidenceKind, reference: string): Promise<string | undefined> {
    return (await this.#evidence(turn, kind, reference))?.text
  }

  async #refinable({ owner, threadId, runId }: ZovTurn, panelId: string): Promise<StoredPanel> {
    const stored = await this.#store.get(owner, PANELS, panelId)
    const head = await this.#head(owner, threadId)
    if (stored?.panel.threadId !== threadId || !head || !refinementRight(head, panelId, runId)) {
      throw new Error(zhCN.server.choicesUnavailable)
    }
    return stored
  }

  async #reserve({ owner, threadId, runId }: ZovTurn, refinementPanelId?: string): Promise<Head> {
    await this.#store.insertIfAbsent(owner, HEADS, { id: threadId, revision: 0, generation: 0 })
    for (let tries = 0; tries < MAX_RESERVE_TRIES; tries++) {
      const head = await this.#head(owner, threadId)
      if (!head) throw new Error(zhCN.server.choicesThreadUnavailable)
      const right = refinementPanelId ? refinementRight(head, refinementPanelId, runId) : {}
      if (!right) throw new Error(zhCN.server.choicesSuperseded)

      const { generation } = head
      const reserved = await this.#swapHead(owner, threadId, { ...right, generation }, { generation: generation + 1 })
      if (reserved) return reserved
    }
    throw new Error(zhCN.server.choicesBusy)
  }

  async #commit({ owner, threadId }: ZovTurn, reserved: Head, panel: ZovPanel | null): Promise<ZovToolResult> {
    const { generation, revision, currentPanelId, selectedId } = reserved
    const committed = await this.#swapHead(
      owner,
      threadId,
      { generation, revision, currentPanelId, selectedId },
      {
        revision: generation,
        currentPanelId: panel?.id ?? null,
        selectedId: null,
        retiredPanelId: null,
        retiredTurnId: null,
      },
    )
    return committed ? { panel } : { panel: null, error: zhCN.server.supersededByNewer }
  }

  async #recordChoice(owner: string, { id, threadId, candidateSetVersion }: ZovPanel, value: string): Promise<void> {
    const showsPanel = (head?: Head) => head?.revision === candidateSetVersion && head.currentPanelId === id
    const head = await this.#head(owner, threadId)
    if (!showsPanel(head)) throw new Error(zhCN.server.choicesReplaced)
    if (head?.selectedId === value) return
    if (head?.selectedId) throw new Error(zhCN.server.alreadySelected)

    const unchosen = { revision: candidateSetVersion, currentPanelId: id, selectedId: null }
    const after =
      (await this.#swapHead(owner, threadId, unchosen, { selectedId: value })) ?? (await this.#head(owner, threadId))
    if (!showsPanel(after) || after?.selectedId !== value) throw new Error(zhCN.server.choiceChanged)
  }

  #head(owner: string, threadId: string) {
    return this.#store.get(owner, HEADS, threadId)
  }

  #swapHead(owner: string, threadId: string, expected: Partial<Head>, patch: Partial<Head>) {
    return this.#store.compareAndSwap(owner, HEADS, threadId, expected, patch)
  }

  #evidence(turn: ZovTurn, kind: EvidenceKind, reference: string) {
    return this.#store.get<{ text?: string }>(turn.owner, EVIDENCE, evidenceId(turn, kind, reference))
  }
}

// Making a panel.

/** The fields of the head that let this turn refine the panel, or `undefined` when it may not. */
function refinementRight(head: Head, panelId: string, turnId: string): Partial<Head> | undefined {
  if (head.currentPanelId === panelId) return { currentPanelId: panelId }
  if (head.retiredPanelId !== panelId || head.retiredTurnId !== turnId) return undefined
  return { retiredPanelId: panelId, retiredTurnId: turnId }
}

function withId({ id, label, details, sources }: OfferedOption): ZovOption {
  const content = { label, details, sources }
  return zovOptionSchema.parse({ id: id ?? sha256Hex(JSON.stringify(content)).slice(0, 32), ...content })
}

function checkCandidates(candidates: readonly ZovOption[], control: ZovPanel['type'], multiple: boolean): void {
  const distinct = new Set(candidates.map(({ id }) => id)).size
  if (distinct < 1 || distinct > MAX_ZOV_OPTIONS || distinct < candidates.length)
    throw new Error(zhCN.server.optionCount)
  if (control === 'clarification') return
  if (candidates.some(({ sources }) => sources.length === 0)) throw new Error(zhCN.server.comparisonSources)
  if (multiple) throw new Error(zhCN.server.multipleNeedsClarification)
}

function decisionRequest(request: PanelRequest, options: ZovOption[], selectedId: string | undefined): ZovRequest {
  const { userMessage, message, context, control } = request
  const allowedControls: ZovRequest['allowedControls'] = [control, 'agent']
  return { userMessage: userMessage?.trim() || message, message, context, options, allowedControls, selectedId }
}

/** The best few. What the user chose before stays in view, in the last place if need be. */
function shortlist(ranked: readonly ZovOption[], preferred: ZovOption | undefined): ZovOption[] {
  const best = ranked.slice(0, MAX_COMPARED_OPTIONS)
  return preferred && !best.includes(preferred) ? best.with(-1, preferred) : best
}

function evidenceId({ threadId, runId }: ZovTurn, kind: EvidenceKind, reference: string): string {
  return `${threadId}:${runId}:${kind}:${sha256Hex(reference)}`
}

// Choosing.

/** In the panel's order; none for a dismissal. Fails when the panel doesn't offer this choice. */
function chosenOptions(panel: ZovPanel, { optionId, optionIds, dismiss }: ZovAction): ZovOption[] {
  const ids = optionIds ?? (optionId ? [optionId] : [])
  const chosen = panel.options.filter(({ id }) => ids.includes(id))
  const fits = dismiss ? panel.type === 'clarification' : Boolean(optionIds) === Boolean(panel.multiple)
  if (!fits || chosen.length !== ids.length) throw new Error(zhCN.server.optionUnavailable)
  return chosen
}

/** Option ids are trimmed, so the values that start with a blank never collide with one. */
function choiceValue({ optionId, optionIds }: ZovAction): string {
  return optionId ?? (optionIds ? ` ${JSON.stringify(optionIds.toSorted())}` : ' dismissed')
}

function singleChoice({ selectedId }: Head): string | undefined {
  return selectedId && !selectedId.startsWith(' ') ? selectedId : undefined
}

function choiceSentence({ type }: ZovPanel, chosen: readonly ZovOption[]): string {
  const labels = chosen.map(({ label }) => `“${label}”`).join(', ')
  return `I choose ${labels} from ${type} choices. Continue with ${chosen.length > 1 ? 'those preferences' : 'that preference'}.`
}
