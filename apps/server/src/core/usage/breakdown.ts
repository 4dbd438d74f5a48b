/** What a request to a model is made of, in sizes and digests only: none of its text is kept. */
import { sha256Hex } from '../util/hash.ts'
import { isRecord, parseJson } from '../util/json.ts'

export interface BreakdownSegment {
  /** "protocol" is all of the body that belongs to no other kind. */
  kind: 'tools' | 'system' | 'browser' | 'tool' | 'conversation' | 'protocol'
  /** These parts were sent before, so a provider's prompt cache may have them. */
  replay: boolean
  bytes: number
  /** How many parts are summed here. */
  segments: number
  hash: string
  estimatedTokens: null
}

type Kind = BreakdownSegment['kind']

/** `seen` holds the digests of the parts that were sent so far, and gains this body's. */
export function breakdown(body: string, seen: Set<string>): BreakdownSegment[] {
  const groups = new Map<string, { kind: Kind; replay: boolean; bytes: number; digests: string[] }>()
  for (const { kind, text } of partsOf(parseJson(body))) {
    const digest = sha256Hex(text)
    const replay = seen.has(digest)
    seen.add(digest)
    const key = `${kind}:${replay}`
    const group = groups.get(key) ?? { kind, replay, bytes: 0, digests: [] }
    groups.set(key, group)
    group.bytes += Buffer.byteLength(text)
    group.digests.push(digest)
  }

  const segments = [...groups.values()].map(({ digests, ...group }) => ({
    ...group,
    segments: digests.length,
    hash: sha256Hex(`${digests.join('\n')}\n`),
    estimatedTokens: null,
  }))
  const rest = segments.reduce((left, { bytes }) => left - bytes, Buffer.byteLength(body))
  const bytes = Math.max(0, rest)
  return [
    ...segments,
    { kind: 'protocol', replay: false, bytes, segments: 1, hash: sha256Hex(body), estimatedTokens: null },
  ]
}

function* partsOf(request: unknown): Generator<{ kind: Kind; text: string }> {
  if (!isRecord(request)) return
  const { tools, system, instructions } = request
  const messages = request.messages ?? request.input ?? request.contents

  if (tools !== undefined) yield { kind: 'tools', text: JSON.stringify(tools) }
  if (system !== undefined) yield { kind: 'system', text: JSON.stringify(system) }
  if (instructions !== undefined) yield { kind: 'system', text: JSON.stringify(instructions) }
  if (Array.isArray(messages)) {
    for (const message of messages) {
      const text = JSON.stringify(message)
      yield { kind: kindOf(isRecord(message) ? message : {}, text), text }
    }
  } else if (messages !== undefined) {
    yield { kind: 'conversation', text: JSON.stringify(messages) }
  }
}

function kindOf({ role, type }: Record<string, unknown>, text: string): Kind {
  if (role === 'system' || role === 'developer') return 'system'
  if (text.includes('snapshotId') || text.includes('orvanel.browser.snapshot')) return 'browser'
  return role === 'tool' || type === 'function_call_output' ? 'tool' : 'conversation'
}
