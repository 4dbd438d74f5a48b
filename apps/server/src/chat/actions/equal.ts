/** Whether a chat has already asked the user for the very same. Its next turn does so under another key. */
import { isDeepStrictEqual } from 'node:util'
import { changedText } from '@assistant/domain/booked'
import type { Proposal } from '@assistant/domain/proposals'
import type { Store } from '#core/db/store.ts'
import { parseJson } from '#core/util/json.ts'
import { ACTIONS, type ActionRecord, type ChatOrigin } from './types.ts'

interface Repetition {
  id: string
  proposal: Proposal
  chat: ChatOrigin
}

/**
 * The action that was answered to `id` before, or else one whose outcome the chat is still owed. Of an earlier turn:
 * within one, the key alone tells.
 */
export async function findEqual(
  store: Pick<Store, 'query' | 'cleanRecord'>,
  owner: string,
  { id, proposal, chat: { threadId, runId } }: Repetition,
): Promise<ActionRecord | undefined> {
  const { rows } = await store.query<{ data: ActionRecord }>(
    `select data from records
     where owner = $1 and kind = '${ACTIONS}' and data->'chat'->>'threadId' = $2 and data->>'taskId' is null
       and data->>'kind' = $3 and (data->'repeats' ? $4
         or data->'chat'->>'continuedAt' is null and data->'chat'->>'runId' <> $5)
     order by coalesce(data->'repeats' ? $4, false) desc, updated_at desc`,
    [owner, threadId, proposal.kind, id, runId],
  )
  const clean = store.cleanRecord(owner, proposal)
  const wanted = requestOf(clean)
  return rows.find(({ data }) => isDeepStrictEqual(requestOf(data), wanted) && !isOfOtherText(data, clean))?.data
}

/** Whether these steps are for two orders that only the page's text tells apart. */
export function isOfOtherText(earlier: Proposal, later: Proposal): boolean {
  const seenBy = ({ kind, data }: Proposal) => (kind === 'computer.desktop' && data.seen) || {}
  return changedText(seenBy(earlier), seenBy(later)) !== undefined
}

/** What the user is asked for. A step on the desktop is the same whichever run asks, and however it numbers things. */
function requestOf({ kind, data }: Proposal): unknown {
  if (kind === 'mcp.call') {
    // `service` only names the server on the card, and not every way to a tool knows that name.
    const { service, ...call } = data
    return parseJson(JSON.stringify(call))
  }
  if (kind !== 'computer.desktop') return parseJson(JSON.stringify(data))
  const { n, snapshot_id, command, ...args } = data.args
  const { dialog_id, ...asked } = Object(command)
  const { url, layout, elements = {}, steady = Object.values(elements), order = [] } = data.seen ?? {}
  return { tool: data.tool, args, asked, url, layout, steady, order }
}
