/** Finding ideas, and deciding on them. An idea's task and goal have ids that follow from its own, so each is made once. */
import { isSent } from '@assistant/domain/mail'
import { createTaskSchema, goalInputSchema } from '@assistant/domain/tasks'
import type { WorkspaceService } from '#connections/workspace/service.ts'
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { head } from '#core/util/text.ts'
import { localDay } from '#core/util/time.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Goals } from '../goals/goals.ts'
import { GOALS, type Goal } from '../goals/types.ts'
import type { Notifications } from '../notifications/notifications.ts'
import { type Identity, updateIdentity } from '../overview/identity.ts'
import { mailEvidence } from '../tasks/mail-evidence.ts'
import type { Tasks } from '../tasks/tasks.ts'
import { agentOf, TASKS, type Task, type TaskKind, taskIdOf } from '../tasks/types.ts'
import { MAIL_RULES, mailProposal, planProposal } from './proposals.ts'
import { IDEAS, type Idea, type IdeaContext, newIdea } from './types.ts'

interface IdeasOptions {
  store: Store
  workspace: Pick<WorkspaceService, 'sectionSnapshot'>
  tasks: Pick<Tasks, 'create'>
  goals: Pick<Goals, 'create'>
  notifications: Pick<Notifications, 'notify'>
}

const REFRESH_EVERY_MS = 15 * 60_000
const HOUR_MS = 60 * 60_000
const MAX_IDEAS_OF_RULE = 5
const MAX_CONTEXT_TASKS = 15
/** What tasks and goals allow. A mail's subject can make an idea's title longer. */
const MAX_TITLE = 160
const texts = zhCN.tasks

export class Ideas {
  readonly #options: IdeasOptions

  constructor(options: IdeasOptions) {
    this.#options = options
  }

  list(owner: string): Promise<Idea[]> {
    return this.#options.store.list(owner, IDEAS)
  }

  /** Looks through mail and goals. Fails when the mail can't be read. */
  async refresh(owner: string): Promise<void> {
    const { store, workspace } = this.#options
    const { mail = [] } = await workspace.sectionSnapshot(owner, 'mail')
    const undecided = await store.listByStatus(owner, IDEAS, 'new')
    const mailIds = [...mail.map(({ id }) => id), ...undecided.flatMap(({ input }) => input.messageId ?? [])]
    const mailTasks = await this.#tasksForMail(owner, mailIds)
    const handled = (kind: TaskKind, mailId: string) =>
      mail.some((message) => message.id === mailId && isSent(message)) ||
      mailTasks.some((task) => task.status === 'succeeded' && task.kind === kind && task.input.messageId === mailId)

    for (const { id, kind, input } of undecided) {
      if (input.messageId && handled(kind, input.messageId)) await this.#settle(owner, id, { status: 'dismissed' })
    }
    const fromMail = MAIL_RULES.flatMap((rule) =>
      mail
        .filter((message) => rule.fits(message) && !handled(rule.kind, message.id))
        .slice(0, MAX_IDEAS_OF_RULE)
        .map((message) => mailProposal(rule, message, mailEvidence(store, owner, message))),
    )
    const fromGoals = (await this.#activeGoals(owner)).filter((goal) => goal.milestones.length === 0).map(planProposal)
    for (const proposal of [...fromMail, ...fromGoals]) await store.insertIfAbsent(owner, IDEAS, newIdea(proposal))
    await updateIdentity(store, owner, { lastIdeasAt: new Date().toISOString() })
  }

  /** For maintenance. A failure is notified once a day: it may last until the user connects the account anew. */
  async refreshIfDue(owner: string, { lastIdeasAt }: Identity): Promise<void> {
    // The last refresh lies ahead once a clock that was wrong has been corrected.
    if (lastIdeasAt && Math.abs(Date.now() - Date.parse(lastIdeasAt)) <= REFRESH_EVERY_MS) return
    await this.refresh(owner).catch(() => this.#notifySourceError(owner, `source-error:${localDay(new Date())}`))
  }

  /** For the user who asks. A failure is notified once an hour at most. */
  async refreshNow(owner: string, agentId: string | undefined): Promise<void> {
    await this.refresh(owner).catch((error) => {
      backgroundFailure('ideas sources', error)
      const hour = Math.floor(Date.now() / HOUR_MS)
      return this.#notifySourceError(owner, `source-error:${agentId ?? ''}:${hour}`, agentId)
    })
  }

  /** An idea that is decided already is answered as it is. */
  async dismiss(owner: string, id: string): Promise<Idea> {
    return (await this.#settle(owner, id, { status: 'dismissed' })) ?? this.#get(owner, id)
  }

  /** When its task can't be made the idea stays accepted, and maintenance tries again. */
  async accept(owner: string, id: string, { prompt, agentId }: { prompt?: string; agentId: string }): Promise<Idea> {
    const { kind, input } = await this.#get(owner, id)
    const mailTasks = await this.#tasksForMail(owner, input.messageId ? [input.messageId] : [])
    const underWay = mailTasks.find((task) => task.kind === kind && !['failed', 'cancelled'].includes(task.status))
    const decision = underWay ? { taskId: underWay.id } : { taskId: taskIdOf(`idea:${id}`), prompt, agentId }
    const idea = (await this.#settle(owner, id, { status: 'accepted', ...decision })) ?? (await this.#get(owner, id))
    await this.#ensureTask(owner, idea)
    return idea
  }

  /** Makes the tasks that accepted ideas still lack. The user hears once of each that can't be made. */
  async recoverAccepted(): Promise<void> {
    const { store, notifications } = this.#options
    for (const { owner, value: idea } of await store.scanByStatus(IDEAS, ['accepted'])) {
      await this.#ensureTask(owner, idea).catch((error) => {
        backgroundFailure('recover accepted idea', error)
        const notice = { title: texts.acceptedIdeaTitle, body: texts.acceptedIdeaBody, key: `idea-recovery:${idea.id}` }
        return notifications.notify(owner, notice)
      })
    }
  }

  async context(owner: string): Promise<IdeaContext> {
    const { rows: tasks } = await this.#options.store.query<IdeaContext['tasks'][number]>(
      `select data->>'title' title, data->>'status' status from records
       where owner = $1 and kind = $2 and data->>'kind' <> 'monitor' order by updated_at desc limit $3`,
      [owner, TASKS, MAX_CONTEXT_TASKS],
    )
    return { tasks, goals: (await this.#activeGoals(owner)).map(({ title, description }) => ({ title, description })) }
  }

  async #ensureTask(owner: string, idea: Idea): Promise<void> {
    const { store, tasks, goals } = this.#options
    const { id, status, taskId, prompt, kind, input, reason } = idea
    const key = `idea:${id}`
    // A task that it was only linked to may have gone with its agent. That work isn't begun again.
    if (status !== 'accepted' || taskId !== taskIdOf(key) || (await store.get(owner, TASKS, taskId))) return

    const title = head(idea.title, MAX_TITLE)
    const agentId = agentOf(idea)
    // The goal that it was to plan may have been deleted since.
    const planned = input.goalId ? await store.get(owner, GOALS, input.goalId) : undefined
    const ownGoal = { id: sha256Hex(`idea-goal:${id}`), agentId }
    const goal = planned ?? (await goals.create(owner, goalInputSchema.parse({ title, description: reason }), ownGoal))
    const task = createTaskSchema.parse({ title, prompt, kind, input, goalId: goal.id })
    // The texts of such an idea promise a review, and whoever wrote the mail has a say in what is sent.
    const asksBeforeSending = input.messageId !== undefined
    await tasks.create(owner, task, { key, agentId, asksBeforeSending })
  }

  /** Newest first. */
  async #tasksForMail(owner: string, mailIds: readonly string[]): Promise<Task[]> {
    const { rows } = await this.#options.store.query<{ data: Task }>(
      `select data from records where owner = $1 and kind = 'tasks' and data->'input'->>'messageId' = any($2::text[])
       order by updated_at desc`,
      [owner, mailIds],
    )
    return rows.map(({ data }) => data)
  }

  #activeGoals(owner: string): Promise<Goal[]> {
    return this.#options.store.listByStatus(owner, GOALS, 'active')
  }

  #settle(owner: string, id: string, decision: Partial<Idea>): Promise<Idea | undefined> {
    return this.#options.store.compareAndSwap(owner, IDEAS, id, { status: 'new' }, decision)
  }

  async #get(owner: string, id: string): Promise<Idea> {
    const idea = await this.#options.store.get(owner, IDEAS, id)
    if (!idea) throw new AppError(texts.ideaNotFound, 404)
    return idea
  }

  #notifySourceError(owner: string, key: string, agentId?: string): Promise<void> {
    const notice = { title: texts.sourceRefreshTitle, body: texts.sourceRefreshBody, key, agentId }
    return this.#options.notifications.notify(owner, notice)
  }
}
