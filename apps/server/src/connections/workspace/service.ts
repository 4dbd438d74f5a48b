/**
 * The user's mail, calendar and files, as the rest of the system sees them. Nothing reaches Google but through here.
 *
 * While no account is connected, listings are empty and questions about mail fail with 409. Every operation is bound
 * to one connection: the one it finds at its start, or for an action the one that it was proposed for.
 */
import type { CalendarEntry, CalendarEvent, EventPage, EventQuery } from '@assistant/domain/calendar'
import type { MailMessage } from '@assistant/domain/mail'
import type { GoogleProposal, Proposal } from '@assistant/domain/proposals'
import { GoogleClient } from '@assistant/integrations/google'
import type { ActionService, GoogleConnection, PreparedProposal } from '#chat/actions/service.ts'
import { ACTIONS, ACTIVITY, type ActionRecord, actionExpired } from '#chat/actions/types.ts'
import { BROWSER_SESSIONS } from '#computer/browser-worker/service.ts'
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import type { FileRecord, Files } from '#core/files/files.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { abortable } from '#core/util/abort.ts'
import { SingleFlights } from '#core/util/single-flight.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { Attachments } from './attachments.ts'
import { disconnected, type GoogleAuth } from './google-auth.ts'
import { GoogleSource } from './google-source.ts'
import { earliestFirst, newestFirst, oldestFirst } from './order.ts'
import { SampleSource } from './sample-source.ts'
import { seed } from './seed.ts'
import { describeSetup, type SnapshotConfig, type WorkspaceSnapshot } from './snapshot.ts'
import type { Bound, Source } from './types.ts'

interface WorkspaceOptions {
  config: SnapshotConfig
  store: Pick<Store, 'get' | 'list' | 'listNewest' | 'listByIds' | 'listByStatus' | 'put' | 'remove'>
  files: Pick<Files, 'get' | 'list' | 'bytes' | 'signed' | 'import'>
  googleAuth: Pick<GoogleAuth, 'tokens' | 'accessToken'>
  agentConfigured(owner: string): Promise<boolean>
}

/** Enough approvals: every day brings more, and nobody reads to their end. */
const MAX_LISTED = 500
/** A page waits for the snapshot, and shows the approvals from it. */
const GOOGLE_PATIENCE_MS = 10_000

/** Holds only what was asked for. It goes to a model, so its files have no signed links. */
interface SectionSnapshot extends Partial<Pick<WorkspaceSnapshot, 'mail' | 'events'>> {
  files?: Omit<FileRecord, 'url'>[]
}

export class WorkspaceService {
  readonly #options: WorkspaceOptions
  readonly #source: Source
  readonly #attachments: Attachments
  readonly #seeding = new SingleFlights<void>()

  constructor(options: WorkspaceOptions) {
    const { config, store, files, googleAuth } = options
    const google = ({ owner, connectionId }: Bound) =>
      new GoogleClient({ getAccessToken: () => googleAuth.accessToken(owner, connectionId) })
    this.#options = options
    this.#attachments = new Attachments({ store, files, google })
    this.#source =
      config.mode === 'sample'
        ? new SampleSource(store)
        : new GoogleSource({ store, files, googleAuth, google, attachments: this.#attachments })
  }

  async connection(owner: string): Promise<GoogleConnection | undefined> {
    const current = await this.#source.account(owner)
    return current && { id: current.id, account: current.account }
  }

  async connected(owner: string): Promise<boolean> {
    return (await this.connection(owner)) !== undefined
  }

  // Reading.

  async calendars(owner: string): Promise<CalendarEntry[]> {
    const bound = await this.#bind(owner)
    return bound ? this.#source.calendars(bound) : []
  }

  /** `undefined` while no account is connected, which a model must not take for a free day. */
  async eventsPage(owner: string, range: EventQuery = {}): Promise<EventPage | undefined> {
    const bound = await this.#bind(owner)
    return bound && this.#source.eventsPage(bound, range)
  }

  async events(owner: string, range: EventQuery = {}): Promise<CalendarEvent[]> {
    return (await this.eventsPage(owner, range))?.events ?? []
  }

  async thread(owner: string, threadId: string): Promise<MailMessage[]> {
    const mails = await this.#source.thread(await this.#bindOrFail(owner), threadId)
    if (mails.length === 0) throw new AppError(zhCN.server.mailThreadNotFound, 404)
    return oldestFirst(mails)
  }

  async searchMail(owner: string, query: string): Promise<MailMessage[]> {
    return this.#source.searchMail(await this.#bindOrFail(owner), query)
  }

  /** The whole workspace. It is also the only list of approvals, so mail or events that can't be read don't fail it. */
  async snapshot(owner: string, mailQuery?: string): Promise<WorkspaceSnapshot> {
    const { config, store, agentConfigured } = this.#options
    let reachable = true
    const orElse = <T>(otherwise: T, reading: Promise<T>): Promise<T> =>
      abortable(reading, AbortSignal.timeout(GOOGLE_PATIENCE_MS)).catch((error: unknown) => {
        reachable = false
        backgroundFailure('read workspace', error)
        return otherwise
      })
    // Under another encryption key not even the sign-in can be read.
    const account = await orElse(undefined, this.#source.account(owner))
    const bound = account && { owner, connectionId: account.id }
    const [mail, events, files, browsers, actions, activity, configured] = await Promise.all([
      orElse([], this.#shownMail(bound, mailQuery)),
      orElse([], this.#shownEvents(bound)),
      this.#options.files.list(owner),
      store.list(owner, BROWSER_SESSIONS),
      this.#actions(owner),
      store.list(owner, ACTIVITY),
      agentConfigured(owner),
    ])
    return {
      ...describeSetup(config, { account, reachable }, configured),
      mail,
      events,
      files,
      browsers,
      actions,
      activity,
    }
  }

  async sectionSnapshot(
    owner: string,
    section: 'mail' | 'calendar' | 'files' | 'all',
    { mailQuery, eventsFrom }: { mailQuery?: string; eventsFrom?: string } = {},
  ): Promise<SectionSnapshot> {
    const wanted = (name: typeof section) => section === name || section === 'all'
    const bound = section === 'files' ? undefined : await this.#bind(owner)
    const [mail, events, files] = await Promise.all([
      wanted('mail') && this.#shownMail(bound, mailQuery),
      wanted('calendar') && (eventsFrom ? this.events(owner, { timeMin: eventsFrom }) : this.#shownEvents(bound)),
      wanted('files') && this.#options.files.list(owner),
    ])
    return {
      ...(mail && { mail }),
      ...(events && { events }),
      ...(files && { files: files.map(({ url, ...file }) => file) }),
    }
  }

  // Changing.

  /** Refuses what can't be done before the user is asked, and binds a change of an event to its present version. */
  async prepare(owner: string, proposal: Proposal, connectionId: string): Promise<PreparedProposal> {
    if (proposal.kind === 'email.send') {
      for (const id of proposal.data.attachmentIds) await this.#options.files.get(owner, id)
    }
    return this.#source.prepare({ owner, connectionId }, proposal)
  }

  /** Writes once. Only a failure with the code "outcome_unknown" may have changed something. */
  execute(owner: string, proposal: GoogleProposal, connectionId = '', targetVersion?: string): Promise<string> {
    return this.#source.execute({ owner, connectionId }, proposal, targetVersion)
  }

  /** Yields the signed record of the PDF in the files library. */
  async importAttachment(owner: string, reference: string): Promise<FileRecord> {
    return this.#attachments.import(await this.#bindOrFail(owner), reference)
  }

  /** Does nothing in live mode. */
  async ensureSample(owner: string, actions: Pick<ActionService, 'propose'>): Promise<void> {
    const { config, store, files } = this.#options
    if (config.mode === 'sample') await this.#seeding.run(owner, () => seed({ store, files, actions }, owner))
  }

  /** The approvals that are open, and the newest of the others. */
  async #actions(owner: string): Promise<ActionRecord[]> {
    const { store } = this.#options
    const [newest, ...open] = await Promise.all([
      store.listNewest(owner, ACTIONS, MAX_LISTED),
      store.listByStatus(owner, ACTIONS, 'awaiting_review'),
      store.listByStatus(owner, ACTIONS, 'executing'),
    ])
    const listed = new Set(newest.map(({ id }) => id))
    const older = open.flat().filter((action) => !listed.has(action.id) && !actionExpired(action))
    return [...newest, ...older].map((action) => (actionExpired(action) ? { ...action, status: 'expired' } : action))
  }

  async #shownMail(bound: Bound | undefined, query?: string): Promise<MailMessage[]> {
    return bound ? newestFirst(await this.#source.shownMail(bound, query)) : []
  }

  async #shownEvents(bound: Bound | undefined): Promise<CalendarEvent[]> {
    return bound ? earliestFirst(await this.#source.shownEvents(bound)) : []
  }

  async #bind(owner: string): Promise<Bound | undefined> {
    const account = await this.#source.account(owner)
    return account && { owner, connectionId: account.id }
  }

  async #bindOrFail(owner: string): Promise<Bound> {
    const bound = await this.#bind(owner)
    if (!bound) throw disconnected()
    return bound
  }
}
