/**
 * How services tell an owner's open pages about changes. Nothing is stored: a short ring of recent events lets a
 * page that lost its connection catch up.
 */
import { backgroundFailure } from '../log/index.ts'

/** What a hand-off's thread tells goes out in its parent's name, unless `UNTOLD` beside the classmates lists the type. */
interface EventPayloads {
  'proactive.message': { threadId: string; agentId: string; messageId: string; taskIds: readonly string[] }
  'run.started': { threadId: string; runId: string; agentId: string }
  'run.finished': { threadId: string; runId: string; agentId: string }
  'action.updated': { id: string; threadId: string; agentId: string; patch?: object }
  'todos.updated': { threadId: string; agentId: string; todos: readonly object[] }
  /** `threadId` and `agentId` are those of the parent thread. */
  'classmate.updated': { threadId: string; agentId: string; runId: string; status: string; step?: unknown }
  'memory.updated': { threadId?: string; agentId?: string; messageId?: string; ids: readonly string[] }
  'task.updated': { id: string; status: string; title: string; agentId: string; patch: object }
  'routine.fired': { routineId: string; name: string; taskId: string | null; agentId: string }
  notification: { id: string; title: string; body: string; taskId?: string; agentId?: string }
  'feed.updated': { id: string; running: boolean }
  'command.output': { runId: string; agentId: string; chunk: string; done?: boolean; status?: string }
  'artifact.updated': {
    id: string
    kind: string
    agentId: string
    threadId: string | null
    taskId: string | null
    title: string
    artifactVersion: number
  }
  'desktop.frame': { agentId: string; mimeType: string; at: string }
  'connection.updated': { id: string; serviceId: string }
}

export type BusEventType = keyof EventPayloads

export interface BusEvent {
  /** Counts from 1 at every start of the server, across all owners. */
  id: number
  type: BusEventType
  /** The payload, and what a page needs to keep the newest state of each entity. */
  data: {
    entity: string
    id: string
    agentId: string
    /** Grows with every event, also across restarts as long as the clock doesn't go back. */
    version: number
    threadId?: string | null
    [field: string]: unknown
  }
  at: string
}

type BusListener = (event: BusEvent) => void

export interface EventBus {
  /** Every listener of the owner has the event when this returns. Never throws. */
  publish<Type extends BusEventType>(owner: string, type: Type, payload: EventPayloads[Type]): void
  /** Replays the kept events after `afterId`, then follows new ones with no gap between. Returns the way out. */
  subscribe(owner: string, listener: BusListener, afterId?: number): () => void
}

const RING_SIZE = 200
const THREAD_EVENTS: readonly BusEventType[] = ['proactive.message', 'todos.updated', 'classmate.updated']

export class MemoryEventBus implements EventBus {
  readonly #rings = new Map<string, BusEvent[]>()
  readonly #listeners = new Map<string, Set<BusListener>>()
  #lastId = 0
  #version = Date.now() * 1000

  publish<Type extends BusEventType>(owner: string, type: Type, payload: EventPayloads[Type]): void {
    const event = this.#stamp(type, payload)
    const ring = this.#rings.get(owner) ?? []
    this.#rings.set(owner, ring)
    if (ring.push(event) > RING_SIZE) ring.shift()
    for (const listener of [...(this.#listeners.get(owner) ?? [])]) deliver(listener, event)
  }

  subscribe(owner: string, listener: BusListener, afterId?: number): () => void {
    if (afterId !== undefined) {
      for (const event of this.#rings.get(owner)?.filter(({ id }) => id > afterId) ?? []) deliver(listener, event)
    }
    const listeners = this.#listeners.get(owner) ?? new Set()
    this.#listeners.set(owner, listeners.add(listener))
    return () => {
      if (listeners.delete(listener) && listeners.size === 0) this.#listeners.delete(owner)
    }
  }

  #stamp(type: BusEventType, payload: Subject): BusEvent {
    const now = Date.now()
    this.#version = Math.max(this.#version + 1, now * 1000)
    const data = {
      ...payload,
      entity: entityOf(type),
      id: payload.id ?? payload.threadId ?? payload.runId ?? payload.routineId ?? payload.agentId ?? 'default',
      agentId: payload.agentId ?? 'default',
      version: this.#version,
    }
    return { id: ++this.#lastId, type, data, at: new Date(now).toISOString() }
  }
}

/** The fields by which a payload says what it is about. */
type Subject = Partial<Record<'id' | 'threadId' | 'runId' | 'routineId' | 'agentId', string | null>>

function entityOf(type: BusEventType): string {
  return type.startsWith('run.') || THREAD_EVENTS.includes(type) ? 'thread' : type.replace(/\..*/, '')
}

function deliver(listener: BusListener, event: BusEvent): void {
  try {
    listener(event)
  } catch (error) {
    backgroundFailure('event listener', error)
  }
}
