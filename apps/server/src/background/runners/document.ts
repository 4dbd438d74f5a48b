/**
 * Fills in the PDF form of a mail and sends it back, or first shows the user the reply. Each step is stored as it is
 * done, and a later run skips it.
 */
import type { MailMessage } from '@assistant/domain/mail'
import type { ProposalInput } from '@assistant/domain/proposals'
import { z } from 'zod'
import { attachedPdf } from '#chat/engine/conversation/tools/pdf.ts'
import { answerAddresses } from '#chat/engine/conversation/tools/reply-address.ts'
import type { WorkspaceService } from '#connections/workspace/service.ts'
import type { Store } from '#core/db/store.ts'
import type { Files } from '#core/files/files.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { actionFailure, type TaskActions } from '../tasks/actions.ts'
import { mailEvidence } from '../tasks/mail-evidence.ts'
import { finish, type RunResult, type TaskRunContext, type TaskRunner } from '../tasks/run.ts'
import { donePlan, type Task } from '../tasks/types.ts'
import { inputOf } from './input.ts'

/**
 * Each service is narrowed to the methods used here. `cleanRecord` has no direct call in this
 * runner: the store is handed on to `mailEvidence`.
 */
interface DocumentServices {
  store: Pick<Store, 'cleanRecord'>
  files: Pick<Files, 'get' | 'fill'>
  workspace: Pick<WorkspaceService, 'sectionSnapshot' | 'importAttachment'>
  taskActions: Pick<TaskActions, 'prepare' | 'perform'>
}

/**
 * A task without `fields` passes with an empty record, which leads to the question about the
 * fields and not to an error. A checkbox takes a boolean, any other value has to be a string.
 */
const documentInput = z.object({ fields: z.record(z.string(), z.union([z.string(), z.boolean()])).default({}) })
const texts = zhCN.tasks

export function documentRunner(services: DocumentServices): TaskRunner {
  const { files } = services
  return async (owner, task, context) => {
    // Once the source is in the state, a later run doesn't look for the mail again, so it goes on
    // with the same file even if the mail has left the snapshot.
    const source = task.state.source ?? (await findSource(services, owner, task, context))
    // A copy, so that `filledId` can be set on it below. It has to carry the whole state along,
    // since it is what the checkpoint and `sendAnswer` get.
    const state = { ...task.state, source }

    const { fields } = inputOf(task, documentInput)
    // Ends the run with a question that names the form's fields, after the reason if there is one.
    // The fields also go into the state as `missingFields`.
    const askForFields = async (reason = ''): Promise<RunResult> => {
      const missingFields = (await files.get(owner, source.fileId)).fields.filter(({ type }) => type !== 'unsupported')
      // With no field that can be filled, no answer of the user would help, so the task fails
      // instead of asking.
      if (missingFields.length === 0) throw new Error(texts.noFields)
      const question = reason + texts.fieldsQuestion(missingFields.map(({ name }) => name).join(', '))
      return { status: 'waiting_input', question, state: { ...state, missingFields } }
    }
    // This comes after the source is found, because the question lists the names of that form's
    // fields.
    if (Object.keys(fields).length === 0) return askForFields()

    if (!state.filledId) {
      // If the guard rejects, the run ends before a copy is made.
      await context.guard()
      const copy = await files.fill(owner, source.fileId, fields, `document:${task.id}`).catch(unlessRefused)
      // The form has refused the values, so the user is asked again. `filledId` is still unset,
      // and the next run tries to fill the form anew.
      if (!copy) return askForFields(texts.valuesRefused)
      // Set before the checkpoint, which stores this very object. A run that is cut off later then
      // finds the copy and goes straight to the reply.
      state.filledId = copy.id
      await context.checkpoint({ state, artifactIds: [copy.id], plan: donePlan(task.plan, 2) })
      await context.event('step', texts.savedCopy, copy.name)
    }

    const answer = answerTo(source.mail, task.input.reply, state.filledId)
    return sendAnswer(services, owner, { ...task, state }, answer, context)
  }
}

/** A form's font may lack a character, and its fields may be short. The user can word that differently. */
function unlessRefused(error: unknown): undefined {
  // Only a `PdfError` becomes undefined, which the caller turns into a question. Any other error
  // goes on and ends the run.
  if (!(error instanceof Error) || error.name !== 'PdfError') throw error
}

async function findSource(services: DocumentServices, owner: string, task: Task, context: TaskRunContext) {
  const { store, workspace } = services
  const mail = (await workspace.sectionSnapshot(owner, 'mail')).mail?.find(({ id }) => id === task.input.messageId)
  if (!mail) throw new Error(texts.chooseMail)
  // Only the first attachment counts. A mail whose form comes second is answered with whatever
  // `attachedPdf` makes of the first.
  const [attachment] = mail.attachments
  if (!attachment) throw new Error(texts.noPdf)

  await context.guard()
  const file = await attachedPdf(services, owner, attachment)
  const source = { mail, fileId: file.id }
  // Source, evidence and plan are stored in one checkpoint, before the event that tells of them.
  await context.checkpoint({
    state: { ...task.state, source },
    evidence: [mailEvidence(store, owner, mail)],
    plan: donePlan(task.plan, 1),
  })
  await context.event('step', texts.foundDocument, file.name)
  return source
}

function answerTo(mail: MailMessage, body: unknown, fileId: string): ProposalInput {
  const { id, threadId, subject } = mail
  // A subject that begins with "re:" in any case stays as it is: "RE: Form" is kept, "Form"
  // becomes "Re: Form". A reply that isn't a string gives way to the standard text.
  return {
    kind: 'email.send',
    data: {
      to: answerAddresses(mail),
      subject: /^re:/i.test(subject) ? subject : `Re: ${subject}`,
      body: typeof body === 'string' ? body : texts.replyBody,
      attachmentIds: [fileId],
      threadId,
      replyToMessageId: id,
    },
  }
}

/** Sends it at once, or first shows it to the user where the task has to ask. */
async function sendAnswer(
  { taskActions }: DocumentServices,
  owner: string,
  task: Task,
  proposal: ProposalInput,
  context: TaskRunContext,
): Promise<RunResult> {
  if (task.asksBeforeSending) {
    const action = await taskActions.prepare(owner, task, { proposal, key: 'document-reply' }, context)
    // The action may already have succeeded when it comes back, and then there is nothing left to
    // wait for.
    if (action.status !== 'succeeded') return { status: 'waiting_approval', actionId: action.id }
    return finish(task, context, action.result || texts.replyDone)
  }

  const { failedReplies = 0 } = task.state
  // The key changes only with the count of failed replies: "document-reply" at first,
  // "document-reply:1" after one failure, "document-reply:2" after two.
  const key = failedReplies > 0 ? `document-reply:${failedReplies}` : 'document-reply'
  const action = await taskActions.perform(owner, task, { proposal, key }, context)
  // Only a reply that has surely not gone out is sent anew when the user retries.
  if (action.status === 'failed') {
    // `task.state` already holds the source and the filled copy, as the caller has put them in.
    // The count is stored before the throw below, or the next run would come with the old key.
    await context.checkpoint({ state: { ...task.state, failedReplies: failedReplies + 1 } })
  }
  if (action.status !== 'succeeded') throw actionFailure(action)
  return finish(task, context, action.result || texts.replyDone)
}
