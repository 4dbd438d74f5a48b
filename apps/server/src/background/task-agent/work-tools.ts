/** The task agent's own tools for the work itself. What they read and make is noted on the task. */
import { randomUUID } from 'node:crypto'
import { eventDraftSchema } from '@assistant/domain/calendar'
import { emailDraftSchema } from '@assistant/domain/mail'
import type { Proposal } from '@assistant/domain/proposals'
import { z } from 'zod'
import { artifactParameters } from '#chat/engine/conversation/tools/background.ts'
import { readableThread, upToMail } from '#chat/engine/conversation/tools/mail-thread.ts'
import { fillParameters, importPdf, inspectPdf } from '#chat/engine/conversation/tools/pdf.ts'
import { toldEvent } from '#chat/engine/conversation/tools/told-event.ts'
import { toldMail } from '#chat/engine/conversation/tools/told-mail.ts'
import { readablePage, searchInputSchema } from '#chat/engine/conversation/tools/web.ts'
import { threadParameters } from '#chat/engine/conversation/tools/workspace.ts'
import type { ToolDefinition } from '#chat/engine/tool.ts'
import { browseDefinition } from '#chat/engine/tool-registry.ts'
import type { ResolvedModel } from '#chat/models/profile.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { mailEvidence } from '../tasks/mail-evidence.ts'
import { replaceResult } from '../tasks/results.ts'
import { agentOf, type EvidenceItem, pendingPlan, type Task, taskAnswers } from '../tasks/types.ts'
import type { AgentRun } from './agent-run.ts'
import { confirmation } from './confirmation.ts'
import { memoisedTool, ownTool } from './own-tool.ts'
import type { TaskAgentServices } from './services.ts'

/** The model that searches. Absent when the owner has given no model that role. */
export type SearchModel = (() => Promise<ResolvedModel>) | undefined

/**
 * Limits only what is kept on the task as evidence. The answer that the model gets from the same
 * call isn't cut by it.
 */
const MAX_WEB_EXCERPT = 500
/** `read_mail_thread` has the rest. */
const MAX_MAIL_EXCERPT = 500
/**
 * Goes with an action that had succeeded before this call, so that the model doesn't report a
 * second one.
 */
const DONE_BEFORE = '这件事之前已经做过，一共只做了一次；这次调用没有再做。'
/**
 * Works because an action's key is made from its data: one changed word in the text gives another
 * key, and so another action.
 */
const UNLESS_ASKED_AGAIN = '如果用户在那之后又要求再做一次，就在内容里写出来，比如「再发一次」：内容不同，才算另一件。'
const texts = zhCN.tasks.tools

/**
 * A plan has 1 to 12 steps, none of them an empty string.
 */
const planParameters = z.object({ steps: z.array(z.string().min(1)).min(1).max(12) })
/**
 * `query` is trimmed, so one of blanks alone arrives as an empty string, which `readWorkspace`
 * treats as no query.
 */
const anySection = z.object({
  section: z.enum(['mail', 'calendar', 'files', 'all']),
  query: z.string().trim().max(500).optional().describe(texts.mailQuery),
  from: z.iso.date().optional().describe(texts.eventsFrom),
})
/**
 * Offered without Google Workspace, where mail and calendar can't be read: the model can't even
 * ask for them.
 */
const filesSection = z.object({ section: z.enum(['files']) })
type SectionArguments = z.output<typeof anySection>

/** The tools that are switched on, in the order in which the model is told of them. */
export function workTools(services: TaskAgentServices, run: AgentRun, searchModel: SearchModel): ToolDefinition[] {
  // Read once, when the tools are made. A later change of these settings doesn't alter a list
  // already handed out.
  const { googleWorkspace, webSearchEnabled, workerUrl, workerToken } = services.config
  // A tool that is switched off is left out rather than made to fail, so `taskPrompt` can tell
  // from the list what to advise. For `search_web` either a search model or `webSearchEnabled` is
  // enough.
  return [
    setPlan(run),
    readWorkspace(services, run),
    ...(googleWorkspace ? [readMailThread(services, run), memoisedTool(run, importPdf(services, run.owner))] : []),
    ownTool(run, inspectPdf(services.files, run.owner)),
    fillPdf(services, run),
    ...(searchModel || webSearchEnabled ? [searchWeb(services, run, searchModel)] : []),
    ...(workerUrl && workerToken ? [browseWeb(services, run)] : []),
    saveArtifact(services, run),
    ...(googleWorkspace ? actionTools(services, run) : []),
  ]
}

function setPlan(run: AgentRun): ToolDefinition {
  return ownTool(run, {
    name: 'set_plan',
    description: texts.setPlan,
    parameters: planParameters,
    // The answer is read from the task after the save, so the model sees the plan as it was kept.
    async execute({ steps }) {
      await run.save({ plan: pendingPlan(steps) })
      return { plan: run.task.plan }
    },
  })
}

function readWorkspace({ config, workspace }: TaskAgentServices, run: AgentRun): ToolDefinition {
  return ownTool(run, {
    name: 'read_workspace',
    description: config.googleWorkspace ? texts.readWorkspace : texts.readWorkspaceFiles,
    parameters: config.googleWorkspace ? anySection : filesSection,
    async execute({ section, query, from }: SectionArguments) {
      // The date is taken as local midnight and sent as UTC: in a zone eight hours ahead,
      // `2025-03-10` becomes `2025-03-09T16:00:00.000Z`. Without a date the field stays undefined.
      const { mail, events, ...rest } = await workspace.sectionSnapshot(run.owner, section, {
        mailQuery: query || undefined,
        // A time without a zone is this computer's.
        eventsFrom: from && new Date(`${from}T00:00`).toISOString(),
      })
      const wanted = {
        mail: mail?.map((one) => toldMail({ ...one, body: head(one.body, MAX_MAIL_EXCERPT) })),
        events,
      }
      // An empty list would pass for a day without mail or appointments.
      const connected = section === 'files' || (await workspace.connected(run.owner))
      // Only mail and events give way to the error. Whatever else the snapshot holds, such as
      // files, is still answered when the account isn't connected.
      return { ...(connected ? wanted : { error: zhCN.google.disconnectedForModel }), ...rest }
    },
  })
}

function readMailThread({ store, workspace }: TaskAgentServices, run: AgentRun): ToolDefinition {
  return ownTool(run, {
    name: 'read_mail_thread',
    description: texts.readMailThread,
    parameters: threadParameters,
    async execute({ threadId, upTo }) {
      const thread = await workspace.thread(run.owner, threadId)
      // Noted before the account is looked up, so the evidence stays on the task even if that
      // lookup fails.
      await run.addEvidence(upToMail(thread, upTo).map((mail) => mailEvidence(store, run.owner, mail)))
      const userAddress = (await workspace.connection(run.owner))?.account
      return readableThread(thread.map(toldMail), { userAddress, upTo })
    },
  })
}

function fillPdf({ files }: TaskAgentServices, run: AgentRun): ToolDefinition {
  return memoisedTool(run, {
    name: 'fill_pdf',
    description: texts.fillPdf,
    parameters: fillParameters,
    // Runs once for the same arguments: `memoisedTool` answers a repeat from the task's state,
    // also in a later run, and no second copy is filled in.
    async execute(args) {
      const { id, name, fields } = await files.fill(
        run.owner,
        args.fileId,
        args.fields,
        `model:${run.task.id}:fill_pdf`,
      )
      await run.addArtifact(id)
      return { id, name, fields }
    },
  })
}

function searchWeb({ search }: TaskAgentServices, run: AgentRun, searchModel: SearchModel): ToolDefinition {
  // Ignores one slash at the end, so `/docs/` and `/docs` count as the same page. Any other
  // difference makes two pages.
  const sameUrl = (a: string, b: string) => a.replace(/\/$/, '') === b.replace(/\/$/, '')
  return ownTool(run, {
    name: 'search_web',
    description: zhCN.chatTools.searchWeb,
    parameters: searchInputSchema,
    // The search model is resolved anew for each call. Without one, undefined is passed on and the
    // search service goes by its own means.
    async execute(input) {
      const found = await search.search(
        run.owner,
        `task:${run.task.id}`,
        input,
        run.context.signal,
        await searchModel?.(),
      )
      // A copy, so the task doesn't change until the save. As the loop adds to this same list, a
      // page that is found twice in one search is noted once too. Nothing is awaited between the
      // copy and the save, so no other change to the evidence gets lost.
      const evidence = [...run.task.evidence]
      for (const { url, title, excerpts } of found.results) {
        if (evidence.some((item) => sameUrl(item.url ?? '', url))) continue
        evidence.push(webEvidence(run, { url, title: title || url, text: excerpts.join('\n') }))
      }
      await run.save({ evidence })
      return found
    },
  })
}

function browseWeb({ browser }: TaskAgentServices, run: AgentRun): ToolDefinition {
  return ownTool(run, {
    ...browseDefinition,
    async execute({ url }) {
      // The first page has no `browserId` yet. The session's id is saved right after the read,
      // before the page is processed, so the next call, even in a later run, can go on in the same
      // session.
      const read = await browser.observe(run.owner, url, run.task.state.browserId, run.context.signal)
      await run.saveState({ browserId: read.sessionId })
      const page = readablePage(read)
      await run.addEvidence([webEvidence(run, page)])
      return page
    },
  })
}

/**
 * The id is random and says nothing of the page, so whoever looks for duplicates has to compare
 * URLs, as `searchWeb` does.
 */
function webEvidence(run: AgentRun, { url, title, text }: Record<'url' | 'title' | 'text', string>): EvidenceItem {
  return { id: randomUUID(), kind: 'web', title, url, excerpt: run.excerpt(text, MAX_WEB_EXCERPT) }
}

function saveArtifact({ store }: TaskAgentServices, run: AgentRun): ToolDefinition {
  return ownTool(run, {
    name: 'save_artifact',
    description: texts.saveArtifact,
    parameters: artifactParameters,
    async execute(content) {
      // The title is the key within the task: saving "Budget" twice uses one key, while "Budget 2"
      // is a result of its own. `finish_task` uses the fixed key `final` instead.
      const origin = { key: content.title, taskId: run.task.id, agentId: agentOf(run.task) }
      const result = await replaceResult(store, run.owner, content, origin)
      await run.addArtifact(result.id)
      return result
    },
  })
}

/**
 * An answer may have asked for it once more. Without one, a run that goes on after a crash would take the advice for
 * leave to do it again.
 */
function doneBefore({ state }: Task): string {
  // With no answers on the task, the model is told only that it was done before; after at least
  // one, also how to ask for a further one.
  return taskAnswers(state).length > 0 ? DONE_BEFORE + UNLESS_ASKED_AGAIN : DONE_BEFORE
}

/**
 * Both act at once, or end the run to wait for the user's approval. The same arguments are one action, in this run and
 * in any later one.
 */
function actionTools(services: TaskAgentServices, run: AgentRun): ToolDefinition[] {
  const { taskActions } = services
  // Settled once for both tools, so their descriptions and what they do can't disagree during a
  // run.
  const asks = run.task.asksBeforeSending
  const confirm = confirmation(services, run)

  /** The run ends to wait for the approval, so what has succeeded did so before this call. */
  async function propose(proposal: Proposal) {
    return { ...(await confirm(proposal, JSON.stringify(proposal.data))), isRepeated: true }
  }
  function perform(proposal: Proposal) {
    // Hashing the data gives the same key for the same mail in a later run, so the earlier action
    // is found instead of a second being sent. `TaskActions` puts the task's id before it, so two
    // tasks may each send that mail.
    const step = { proposal, key: sha256Hex(JSON.stringify(proposal.data)) }
    return taskActions.perform(run.owner, run.task, step, run.context)
  }
  async function act(proposal: Proposal) {
    // `propose` and `perform` answer alike, so one path tells the model of both. `isRepeated`
    // matters only for an action that has succeeded.
    const { id: actionId, status, result, error, isRepeated } = await (asks ? propose : perform)(proposal)
    if (status === 'succeeded') {
      // False or undefined spreads to nothing, so a first success carries no note.
      const note = isRepeated && { note: doneBefore(run.task) }
      return { status, result, ...toldEvent(proposal), ...note }
    }
    // A failed action comes back as an answer with its status and error, so the model can tell the
    // user of it.
    return asks ? { status: 'waiting_approval', actionId } : { status, error }
  }
  return [
    ownTool(run, {
      name: 'prepare_email',
      description: asks ? texts.proposeEmail : texts.prepareEmail,
      parameters: emailDraftSchema,
      // `taskPrompt` looks for this tool by name to decide on its advice about mail, so the two
      // have to be renamed together.
      execute: (data) => act({ kind: 'email.send', data }),
    }),
    ownTool(run, {
      name: 'prepare_event',
      description: asks ? texts.proposeEvent : texts.prepareEvent,
      parameters: eventDraftSchema,
      // `TaskActions.carriedOut` goes by this `kind` to remind a later run of the event's start.
      execute: (data) => act({ kind: 'calendar.create', data }),
    }),
  ]
}
