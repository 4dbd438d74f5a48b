/** The live workspace. Every read goes to Google; the records that it leaves behind are only copies. */
import type { CalendarEvent, EventQuery } from '@assistant/domain/calendar'
import type { EmailDraft, MailMessage } from '@assistant/domain/mail'
import type { GoogleProposal, Proposal } from '@assistant/domain/proposals'
import { type GoogleClient, MAX_ATTACHMENT_NAME_BYTES } from '@assistant/integrations/google'
import type { PreparedProposal } from '#chat/actions/service.ts'
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import type { Files } from '#core/files/files.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { headBytes } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Attachments } from './attachments.ts'
import { accountChanged, disconnected, type GoogleAuth, WRITE_SCOPES } from './google-auth.ts'
import { type Account, type Bound, EVENTS, MAIL, type Source } from './types.ts'

interface GoogleSourceOptions {
  store: Pick<Store, 'put' | 'remove'>
  files: Pick<Files, 'get' | 'bytes'>
  googleAuth: Pick<GoogleAuth, 'tokens'>
  attachments: Pick<Attachments, 'withImported'>
  google(bound: Bound): GoogleClient
}

const texts = zhCN.server

/**
 * Reads go to Google, and mail and shown events are copied to the store on the way back. A change
 * to an existing event takes two steps: `prepare` reads its version, and `execute` hands that
 * version back to Google's client.
 */
export class GoogleSource implements Source {
  readonly #options: GoogleSourceOptions

  constructor(options: GoogleSourceOptions) {
    this.#options = options
  }

  /**
   * The `id` is the connection's and not the address, so signing in again with the same account
   * gives another one. `undefined` means that no account is connected.
   */
  async account(owner: string): Promise<Account | undefined> {
    const tokens = await this.#options.googleAuth.tokens(owner)
    return tokens && { id: tokens.connectionId, account: tokens.account, capabilities: tokens.scopes }
  }

  calendars(bound: Bound) {
    return this.#options.google(bound).listCalendars()
  }

  /**
   * Unlike `shownEvents`, this leaves no copies in the store.
   */
  eventsPage(bound: Bound, range: EventQuery) {
    return this.#options.google(bound).listEventsPage(range)
  }

  async thread(bound: Bound, threadId: string): Promise<MailMessage[]> {
    return this.#cacheMail(bound, await this.#options.google(bound).getThread(threadId))
  }

  searchMail(bound: Bound, query: string): Promise<MailMessage[]> {
    // An empty query becomes `undefined`, so it lists mail just as `shownMail` does without one.
    return this.shownMail(bound, query || undefined)
  }

  async shownMail(bound: Bound, query?: string): Promise<MailMessage[]> {
    return this.#cacheMail(bound, await this.#options.google(bound).listMail(query))
  }

  async shownEvents(bound: Bound): Promise<CalendarEvent[]> {
    const events = await this.#options.google(bound).listEvents()
    // A failed copy fails the whole read here. After a write, `copying` only logs it.
    for (const event of events) await this.#options.store.put(bound.owner, EVENTS, event)
    return events
  }

  /** An event that is to change is read now, so that the user reviews it and not what the proposer says of it. */
  async prepare(bound: Bound, proposal: Proposal): Promise<PreparedProposal> {
    // The other kinds have no event to read, so they get neither a target nor a version.
    if (proposal.kind !== 'calendar.update' && proposal.kind !== 'calendar.delete') return { input: proposal }
    const { calendarId, eventId } = proposal.data
    const { event, version } = await this.#options.google(bound).reviewEvent(calendarId, eventId)
    // A deletion takes its title from the event just read, whatever the proposal said. An update
    // stays as proposed, with the present event beside it as `target`.
    const input =
      proposal.kind === 'calendar.delete' ? { ...proposal, data: { ...proposal.data, title: event.title } } : proposal
    return { input, target: event, targetVersion: version }
  }

  async execute(bound: Bound, { kind, data }: GoogleProposal, targetVersion?: string): Promise<string> {
    const { store } = this.#options
    // Checked anew, because the account may have changed or gone since the proposal was prepared.
    await this.#checkAccess(bound, kind === 'email.send' ? WRITE_SCOPES.mail : WRITE_SCOPES.calendar)
    if (kind === 'email.send') return this.#send(bound, data)

    const google = this.#options.google(bound)
    if (kind === 'calendar.delete') {
      // `reviewed` runs before the request is made, so without a version nothing is deleted. The
      // update below works the same way, while a creation needs no version.
      await google.deleteEvent(data.calendarId, data.eventId, reviewed(targetVersion))
      await copying(store.remove(bound.owner, EVENTS, data.eventId))
      return texts.calendarDeleted(data.eventId)
    }
    const event =
      kind === 'calendar.create'
        ? await google.createEvent(data)
        : await google.updateEvent(data.eventId, data, reviewed(targetVersion))
    await copying(store.put(bound.owner, EVENTS, event))
    return texts.calendarSaved(event.id)
  }

  async #checkAccess({ owner, connectionId }: Bound, scope: string): Promise<void> {
    const account = await this.account(owner)
    if (!account) throw disconnected()
    // The scope comes before the id: an owner who has signed in anew without write access hears of
    // the missing access, not of the changed account.
    if (!account.capabilities.includes(scope)) throw new AppError(texts.writeAccessNeeded, 403)
    if (account.id !== connectionId) throw accountChanged()
  }

  async #send(bound: Bound, draft: EmailDraft): Promise<string> {
    const { files, google } = this.#options
    // Every file is read before the mail goes out, so one that fails to load stops the sending.
    // `Promise.all` keeps the order of `attachmentIds`.
    const attachments = await Promise.all(
      draft.attachmentIds.map(async (id) => {
        const { name, mimeType } = await files.get(bound.owner, id)
        return { name: attachableName(name), mimeType, bytes: await files.bytes(bound.owner, id) }
      }),
    )
    return texts.gmailSent((await google(bound).sendEmail(draft, attachments)).id)
  }

  /**
   * The stored copy keeps Google's attachment references and the `connectionId`, because
   * `Attachments.import` looks a reference up there and refuses mail of another connection. Only
   * the returned mails carry file ids in their place, and they keep their bodies.
   */
  async #cacheMail(bound: Bound, read: MailMessage[]): Promise<MailMessage[]> {
    const { store, attachments } = this.#options
    const { owner, connectionId } = bound
    // Each saved key is looked for in all that is stored, and nothing reads these texts again.
    for (const mail of read) await store.put(owner, MAIL, { ...mail, body: '', connectionId })
    return attachments.withImported(bound, read)
  }
}

/** The library keeps longer names than a mail takes, and a file can't be renamed. */
function attachableName(name: string): string {
  // The limit counts bytes, not characters: a Chinese character usually takes three in UTF-8.
  if (Buffer.byteLength(name) <= MAX_ATTACHMENT_NAME_BYTES) return name
  // Cutting the end takes the name's own extension with it, so four bytes are kept free to put
  // `.pdf` back.
  return `${headBytes(name, MAX_ATTACHMENT_NAME_BYTES - '.pdf'.length)}.pdf`
}

/**
 * An empty version counts as missing, too.
 */
function reviewed(version: string | undefined): string {
  if (!version) throw new AppError(texts.calendarReviewOutdated, 409)
  return version
}

/** The write has happened at Google. Reported as failed, it would be tried again and invite everybody twice. */
async function copying(localWrite: Promise<unknown>): Promise<void> {
  // The promise arrives already started, so callers must finish the write at Google before they
  // make the local call. A rejection is logged and goes no further.
  await localWrite.catch((error: unknown) => backgroundFailure('copy calendar event', error))
}
