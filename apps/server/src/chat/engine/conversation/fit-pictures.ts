/**
 * Phones make pictures of several megabytes, and a thread keeps them all. What a provider has refused of them is
 * remembered by its profile while the server runs, or each later turn would upload them in vain again.
 */
import { zhCN } from '#i18n/zh-CN/index.ts'
import { pictureBytes, withoutPictures } from '../../history/pictures.ts'
import type { ChatMessage } from '../../messages/types.ts'

export interface RefusedPictures {
  /** The fewest bytes that were too many for one call. */
  bytes: number
  /** The messages whose pictures it didn't take, whatever their size: it may see none at all, or one may be broken. */
  messageIds: Set<string>
}

export function noneRefused(): RefusedPictures {
  return { bytes: Number.POSITIVE_INFINITY, messageIds: new Set() }
}

/** Chooses the pictures that one turn sends. */
export class TurnPictures {
  readonly #known: RefusedPictures
  readonly #refusedNow = new Set<string>()
  /** Its pictures are tried once, however large they are. */
  #newMessageId: string | undefined

  constructor(known: RefusedPictures, newMessageId: string) {
    this.#known = known
    this.#newMessageId = newMessageId
  }

  /** Says how each message goes out: the newest pictures stay. */
  choose(messages: readonly ChatMessage[]): (message: ChatMessage) => ChatMessage {
    /** How many bytes of pictures a message may keep. */
    const allowed = new Map([...this.#known.messageIds, ...this.#refusedNow].map((id) => [id, 0]))
    let room = this.#known.bytes / 2
    // Counting takes time in a long thread, and mostly nothing was ever too large.
    for (const message of Number.isFinite(room) ? messages.toReversed() : []) {
      if (allowed.has(message.id)) continue
      const size = pictureBytes(message)
      if (size > room && message.id !== this.#newMessageId) allowed.set(message.id, room)
      room = Math.max(0, room - size)
    }
    return (message) => {
      const bytes = allowed.get(message.id)
      return bytes === undefined ? message : withoutPictures(message, zhCN.models.imageRefused, bytes)
    }
  }

  /** After a 413. Half of what was too much will do. */
  refuseSize(sent: readonly ChatMessage[]): void {
    this.#known.bytes = Math.min(
      this.#known.bytes,
      sent.reduce((sum, message) => sum + pictureBytes(message), 0),
    )
    this.#newMessageId = undefined
  }

  /** All at once, since the provider doesn't say which one it minds. */
  refuseAll(messages: readonly ChatMessage[]): void {
    for (const message of messages) if (pictureBytes(message) > 0) this.#refusedNow.add(message.id)
  }

  /** Without them the provider has answered, so that it was they. */
  accepted(): void {
    for (const id of this.#refusedNow) this.#known.messageIds.add(id)
  }
}
