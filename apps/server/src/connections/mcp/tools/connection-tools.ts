/** How an agent finds services, asks the user to connect them, and uses the tools of any that is connected. */
import { z } from 'zod'
import { fallibleTool } from '#chat/engine/conversation/tools/fallible.ts'
import type { ToolDefinition } from '#chat/engine/tool.ts'
import type { ToolContext } from '#chat/engine/tool-context.ts'
import { RESULT_BUDGET, type ToolName } from '#chat/engine/tool-registry.ts'
import { AppError } from '#core/errors.ts'
import { head } from '#core/util/text.ts'
import { MAX_CARD_SERVICES, MAX_REASON_CHARS } from '../cards/cards.ts'
import { mayConnectAtOnce } from '../cards/pasted.ts'
import type { CardContext, PublicCard } from '../cards/types.ts'
import type { Connections } from '../service/connections.ts'
import { borrowedNames } from '../service/definitions.ts'
import { nameWithoutHost } from '../service/shown-name.ts'
import { type ConnectionItem, OWN_CATEGORY } from '../service/types.ts'
import { callMcpTool, type McpToolContext } from './mcp-tools.ts'
import { answers, descriptions } from './texts.ts'

export interface ConnectionToolContext extends CardContext, McpToolContext, Pick<ToolContext, 'ownWords'> {
  /** The message or the task's prompt, whoever wrote it. */
  userText: string
  /** A card waits for the user. The turn or the run should end after this step. */
  onWaiting(card: PublicCard): void | Promise<void>
  /** What the server could do itself, had the user switched it on, and how they do that. */
  switchedOff(): Promise<string[]>
  /** Where the extension came from that has brought this server. */
  sourceOf(serviceId: string): Promise<string | undefined>
}

/**
 * The part of `Connections` that these tools rely on; a tool that needs another method has to add
 * it here first.
 */
type Services = Pick<
  Connections,
  'hub' | 'cards' | 'find' | 'findInstallable' | 'connect' | 'isAskedFor' | 'messageKey'
>

/** Any host's name fits into this, or one could hide its end. */
const MAX_NAME_CHARS = 300
const MAX_TOOLS_NAMED = 6

const findParameters = z.object({ query: z.string().default('') })
const requestParameters = z.object({
  services: z.array(z.string().min(1)).min(1).max(MAX_CARD_SERVICES),
  reason: z.string().min(1).max(MAX_REASON_CHARS),
})
const listParameters = z.object({ service: z.string(), tool: z.string().optional() })
/**
 * A call without `args` reaches the tool as an empty object, so the gate and the hub get a record
 * in either case.
 */
const callParameters = z.object({
  service: z.string(),
  tool: z.string(),
  args: z.record(z.string(), z.unknown()).default({}),
})
const cancelParameters = z.object({ cardId: z.string() })

/**
 * Builds the tools for one context: owner, signal and `before` are fixed here, so the result must
 * not be reused for another user or run. Nothing about services is kept between calls. Each tool
 * asks `connections` again, because a service may have been connected or removed since the last
 * step.
 */
export function connectionTools(connections: Services, context: ConnectionToolContext): ToolDefinition[] {
  const { owner, signal, before } = context
  const tool = <Schema extends z.ZodType>(
    name: ToolName,
    description: string,
    parameters: Schema,
    work: (args: z.output<Schema>) => Promise<unknown>,
  ) =>
    fallibleTool(context, {
      name,
      description,
      parameters,
      // Comes ahead of the work of each tool. The signal is checked after `before` has been
      // awaited, so a stop that arrives during that wait still keeps the work from starting.
      async execute(args) {
        await before()
        signal.throwIfAborted()
        return work(args)
      },
    })

  return [
    tool('find_connections', descriptions.findConnections, findParameters, async ({ query }) => {
      const services = await connections.find(owner, query)
      const borrowed = borrowedNames(services)
      // Spreading `false` adds no key, so `caution` and `ownServices` are there only when they
      // apply. The user's own servers are added when no match is connected, since one of them may
      // do the job under a name that the query misses.
      return {
        services,
        ...(borrowed.length > 0 && { caution: answers.borrowedName(borrowed) }),
        ...(!services.some(isConnected) && { ownServices: await ownServices(connections, owner) }),
        installable: await connections.findInstallable(owner, query),
        switchedOff: await context.switchedOff(),
        next: answers.afterFinding,
      }
    }),
    tool('request_connection', descriptions.requestConnection, requestParameters, (args) =>
      requestConnection(connections, context, args),
    ),
    tool('list_tools', descriptions.listTools, listParameters, (args) => listTools(connections, owner, args)),
    tool('call_tool', descriptions.callTool, callParameters, async ({ service, tool: name, args }) => {
      const found = await serviceNamed(connections, owner, service)
      const { id, name: serviceName } = found
      const offered = await connections.hub.tools(id)
      const wanted = offered.find((candidate) => candidate.tool === name)
      // An empty list is explained by the service's own error, or by its not being connected. A
      // connected service without an error, or a list that lacks this name, ends in `noSuchTool`.
      if (!wanted) throw new Error((offered.length === 0 && whyWithoutTools(found)) || answers.noSuchTool)
      // The callback runs only if the call needs approval, so the source is not looked up for
      // calls that go straight through.
      return callMcpTool(connections.hub, context, wanted, args, async () => ({
        name: head(serviceName, MAX_NAME_CHARS),
        source: await context.sourceOf(id),
      }))
    }),
    tool('cancel_connection', descriptions.cancelConnection, cancelParameters, ({ cardId }) =>
      cancelConnection(connections, context, cardId),
    ),
  ]
}

/** A service that the user has added may be named after its host only: no query finds it, but its tools tell what it is. */
async function ownServices(connections: Services, owner: string) {
  const services = await connections.find(owner)
  // Asks for the tools of all servers once and groups them, instead of asking for each service. A
  // service without tools has no group, and its `tools` is then undefined rather than an empty
  // list.
  const tools = Map.groupBy(await connections.hub.tools(), ({ server }) => server)
  const firstTools = (id: string) => tools.get(id)?.slice(0, MAX_TOOLS_NAMED)
  return services
    .filter(({ category, configured, disabled }) => category === OWN_CATEGORY && configured && !disabled)
    .map(({ id, name, error }) => ({ id, name, error, tools: firstTools(id)?.map(({ tool }) => tool) }))
}

function isConnected({ state }: ConnectionItem): boolean {
  return state === 'connected'
}

/**
 * A configuration that the user has pasted is connected without a card, unless they should first see what it does.
 * Anything that a model wrote waits for their click.
 */
async function requestConnection(
  connections: Services,
  context: ConnectionToolContext,
  { services, reason }: z.output<typeof requestParameters>,
) {
  const { cards } = connections
  const { owner, signal, ownWords, userText } = context
  // Both ways to a finished connection end here, so `goneOn` has been awaited for these ids before
  // the model hears of success.
  const connected = async (ids: string[], message: string) => {
    await cards.goneOn(context, ids)
    return { status: 'connected', services: ids, message }
  }
  // Has to come before the card is requested: a key that the user typed makes a card needless.
  if (await connectWithTypedKey(connections, context, services)) return connected(services, answers.keySaved)

  // Read before the request, so that it shows what was configured without this card. What counts
  // as replaced or taken is judged by it.
  const earlier = await connections.find(owner)
  let card = await cards.request(context, services, reason, signal, {
    configuration: userText,
    requireConfiguration: true,
  })
  signal.throwIfAborted()
  // The card that comes back may be one that already waits for other services. Stopping here keeps
  // it from being connected or shown as the answer to this request.
  if (card.state === 'waiting' && !(await cards.isFor(owner, card.id, services))) throw new Error(answers.anotherWaits)
  // With `allRequired`, the card's own services are not counted among the others. If a and b are
  // configured and such a card is for a, `others` holds only b; without the flag it holds both.
  const savedByCard = card.allRequired ? card.services : []
  const others = earlier.filter(({ id, configured }) => configured && !savedByCard.includes(id))
  // Must be worked out while the card still waits: connecting at once may change its state, and
  // for any state but "waiting" the note is empty.
  const note = noteOnReplaced(others, card)
  // A card without a list of fields is not complete, because undefined is not 0. Only an empty
  // list says that nothing is left to fill in.
  const complete = card.state === 'waiting' && card.configurationReady && card.configurationFields?.length === 0
  const taken = others.map(({ id }) => id)
  // The configuration is taken from `userText`, whoever wrote it, but skipping the click rests on
  // `ownWords`. Where those are undefined, the card waits.
  const atOnce = complete && ownWords !== undefined && (await mayConnectAtOnce(ownWords, taken))
  if (atOnce) card = await cards.connectConfiguration(owner, card.id)

  if (card.state === 'connected') return connected(card.services, answers.connected + note)
  if (card.state === 'cancelled') return { card, status: 'cancelled', message: answers.cancelled }
  // The attempt was made and did not connect, though the configuration is still ready. The model
  // gets the errors by name and `onWaiting` is not called; in the other waiting cases it is, and
  // the turn should then end.
  if (atOnce && card.configurationReady) {
    const failed = (await connections.find(owner))
      .filter(({ id, error }) => error && card.services.includes(id))
      .map(({ name, error }) => ({ name, error }))
    return { card, status: 'waiting_connection', failed, message: answers.notConnectedYet + note }
  }
  await context.onWaiting(card)
  return { card, status: 'waiting_connection', message: answers.cardShown + note }
}

/** A configuration takes the place of what was saved under the same name. */
function noteOnReplaced(others: readonly ConnectionItem[], { state, configuredServices = [] }: PublicCard): string {
  // Compared by shown name, not by id, as `configuredServices` is matched against names.
  const replaced = others.filter(({ name }) => configuredServices.includes(name))
  return state === 'waiting' && replaced.length > 0 ? answers.replaces(replaced.map(({ name }) => name)) : ''
}

/**
 * True only once the service is connected. After false the caller goes on to a card, even if a key
 * was found and the attempt left the service waiting.
 */
async function connectWithTypedKey(
  connections: Services,
  { owner, signal, ownWords }: ConnectionToolContext,
  [id, ...others]: string[],
): Promise<boolean> {
  // One typed key can serve one service only, so a request for two ids goes to a card, as does one
  // without any words of the user's own.
  if (!id || others.length > 0 || !ownWords) return false
  const isBuiltIn = (await connections.find(owner)).some((item) => item.id === id && item.authentication === 'key')
  const key =
    (isBuiltIn || (await connections.isAskedFor(id, ownWords))) && (await connections.messageKey(owner, id, ownWords))
  if (!key) return false
  // The lookups above take time, and a run stopped meanwhile must not go on to connect.
  signal.throwIfAborted()
  return (await connections.connect(owner, id, { key })).state === 'connected'
}

async function listTools(
  connections: Services,
  owner: string,
  { service: given, tool: name }: z.output<typeof listParameters>,
) {
  const { hub } = connections
  const { id: service } = await serviceNamed(connections, owner, given)
  const tools = await hub.currentTools(service)
  const said = await hub.instructions({ server: service })
  const about = { service, instructions: said.map(({ text }) => text).join('\n') }
  // Looked up again by id, so that state and error are those after the tools were asked for, not
  // before.
  const error = tools.length === 0 && whyWithoutTools(await serviceNamed(connections, owner, service))
  if (error) return { ...about, tools: [], error }
  // Without a name nothing matches, and the list below is returned. A name that is not found gets
  // the same list, with an error in place of the hint.
  const wanted = tools.find(({ tool }) => tool === name)
  if (wanted)
    return { ...about, tools: [{ tool: name, description: wanted.description, inputSchema: wanted.inputSchema }] }
  const list = (maxChars: number) => ({
    ...about,
    tools: tools.map(({ tool, description }) => ({ tool, description: shortened(description, maxChars) })),
    ...(name ? { error: answers.toolNotListed } : { message: answers.chooseTool }),
  })
  // Tried with whole descriptions first. If that is too long, `list(0)` measures what remains when
  // each description is cut to its ellipsis, and the rest of the budget is shared out.
  const whole = list(Number.POSITIVE_INFINITY)
  if (JSON.stringify(whole).length <= RESULT_BUDGET) return whole
  // Line breaks and quotation marks take two characters each.
  const room = 0.8 * (RESULT_BUDGET - JSON.stringify(list(0)).length)
  // Equal shares: if 5000 characters are left, `room` is 4000, and each of 10 tools gets 400. What
  // short descriptions leave over is not passed on.
  return list(Math.floor(room / tools.length))
}

function shortened(text: string, maxChars: number): string {
  return text.length > maxChars ? `${head(text, maxChars)}…` : text
}

/**
 * The service's own error goes before its state. Undefined means connected without an error, and
 * the callers then give their own answer.
 */
function whyWithoutTools({ state, error }: ConnectionItem): string | undefined {
  return error ?? (state === 'connected' ? undefined : answers.notConnected)
}

/** Models miscopy long ids, and then report success. The failure hands them the ones that would work. */
async function cancelConnection(
  { cards }: Services,
  { owner, agentId, threadId, taskId }: CardContext,
  cardId: string,
) {
  try {
    return await cards.cancel(owner, cardId)
  } catch (error) {
    // Only an unknown card is worth a second try; any other failure goes on unchanged.
    if (!(error instanceof AppError && error.status === 404)) throw error
    // Offers only cards that still wait in this thread for this agent, and within a task only
    // those of that task.
    const waiting = (await cards.list(owner, threadId)).filter(
      (card) => card.state === 'waiting' && card.agentId === agentId && (!taskId || card.taskId === taskId),
    )
    // Shaped as ready arguments for `cancel_connection`, with the reason beside them to tell the
    // cards apart.
    const retries = waiting.map(({ id, reason }) => ({ reason, arguments: { cardId: id } }))
    throw new AppError(answers.notCancelled(error.message, JSON.stringify(retries), JSON.stringify(waiting)), 404)
  }
}

/** Finds a service by its id, or by a name that only one has, with its host or without. */
async function serviceNamed(connections: Services, owner: string, given: string): Promise<ConnectionItem> {
  const services = await connections.find(owner)
  // An exact id wins over any name, so a service named like another's id cannot take its place.
  const known = services.find(({ id }) => id === given)
  if (known) return known
  const called = (nameOf: (name: string) => string) =>
    services.filter(({ name }) => nameOf(name).toLowerCase() === given.toLowerCase())
  const whole = called((name) => name)
  // Names without their host are tried only if no whole name fits. Given "Notion", the services
  // "Notion（a.example）" and "Notion（b.example）" both fit and the call fails; either full name
  // finds just one.
  const [named, another] = whole.length > 0 ? whole : called(nameWithoutHost)
  if (another) throw new Error(answers.severalServices)
  if (!named) throw new Error(answers.noSuchService)
  return named
}
