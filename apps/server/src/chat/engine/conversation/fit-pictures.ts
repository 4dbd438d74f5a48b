/**
 * Phones make pictures of several megabytes, and a thread keeps them all. What a provider has refused of them is
 * remembered by its profile while the server runs, or each later turn would upload them in vain again.
 */
import { zhCN } from '#i18n/zh-CN/index.ts'
import { pictureBytes, withoutPictures } from '../../history/pictures.ts'
import type { ChatMessage } from '../../messages/types.ts'

export interface RefusedPictures {
  /** The fewest bytes that were too many for one call. Unset as long as none were. */
  bytes?: number
  /** The messages whose pictures it didn't take, whatever their size: it may see none at all, or one may be broken. */
  messageIds: Set<string>
}

/** What no call needs, whoever would take it: each step sends all of them again. */
const MOST_BYTES = 8_000_000
/** How much is left out at once. Were it a picture for every new one, the provider would read the whole thread anew. */
const DROPPED_BYTES = 4_000_000

export function noneRefused(): RefusedPictures {
  return { messageIds: new Set() }
}

/** Chooses the pictures that one turn sends. */
export class TurnPictures {
  readonly #known: RefusedPictures
  readonly #refusedNow = new Set<string>()
  /** The message whose pictures are tried once, however large they are. */
  #newMessageId: string | undefined

  constructor(known: RefusedPictures, newMessageId: string) {
    this.#known = known
    this.#newMessageId = newMessageId
  }

  /** Says how each message goes out: the newest pictures stay. */
  choose(messages: readonly ChatMessage[]): (message: ChatMessage) => ChatMessage {
    const refused = new Set([...this.#known.messageIds, ...this.#refusedNow])
    /** How many bytes of pictures a message may keep. */
    const allowed = new Map([...refused].map((id) => [id, 0]))
    const { bytes: tooMany = Number.POSITIVE_INFINITY } = this.#known
    let room = Math.min(roomFor(bytesOf(messages)), tooMany / 2)
    for (const message of messages.toReversed()) {
      if (allowed.has(message.id)) continue
      const size = pictureBytes(message)
      if (size > room && message.id !== this.#newMessageId) allowed.set(message.id, room)
      room = Math.max(0, room - size)
    }
    return (message) => {
      const bytes = allowed.get(message.id)
      if (bytes === undefined) return message
      const wasRefused = Number.isFinite(tooMany) || refused.has(message.id)
      return withoutPictures(message, wasRefused ? zhCN.models.imageRefused : zhCN.history.oldScreenshot, bytes)
    }
  }

  /** After a 413. Half of what was too much will do. */
  refuseSize(sent: readonly ChatMessage[]): void {
    const bytes = bytesOf(sent)
    this.#known.bytes = Math.min(this.#known.bytes ?? bytes, bytes)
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

function bytesOf(messages: readonly ChatMessage[]): number {
  return messages.reduce((sum, message) => sum + pictureBytes(message), 0)
}

function roomFor(bytes: number): number {
  const excess = Math.max(0, bytes - MOST_BYTES)
  return bytes - Math.ceil(excess / DROPPED_BYTES) * DROPPED_BYTES
}
