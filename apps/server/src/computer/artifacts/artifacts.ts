/**
 * Keeps what agents show the user. Each presentation takes a snapshot, and other bytes under the same id become the
 * next version. A snapshot is on the disk before any row names it, so no card is ever without its content.
 */
import { basename } from 'node:path'
import { jsonb } from '#core/db/parameters.ts'
import type { Query, Store } from '#core/db/store.ts'
import type { EventBus } from '#core/events/bus.ts'
import { encodingOf, type TextEncoding } from '#core/util/encoding.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { commandLog } from '../command-logs.ts'
import { logTail } from './log-tail.ts'
import { CONTENT_TYPES, mimeOf } from './media-types.ts'
import { KEYNOTE_ENDING, sensitivePath } from './paths.ts'
import { readPresentedFile } from './presented-file.ts'
import { Snapshots, snapshotPath } from './snapshots.ts'
import {
  type Artifact,
  type ArtifactContext,
  ArtifactNotFoundError,
  ArtifactRefusedError,
  type ArtifactVersion,
  type ByteRange,
  type ContentKind,
  type Presented,
} from './types.ts'

interface FileToPresent {
  /** The file's real path. */
  path: string
  /** The path as the agent gave it. */
  requested?: string
  title?: string
}

interface ContentToPresent {
  kind: ContentKind
  text: string
  title: string
  /** What code is written in. */
  language?: string
}

export interface ArtifactContent {
  artifact: Artifact
  bytes: Buffer<ArrayBuffer>
  /** The size of the whole version, also when `bytes` are a range of it. */
  size: number
  /** A command's output has none: it still grows. */
  sha256?: string
  /** What the whole text is in, also when `bytes` are a range of it. */
  encoding?: TextEncoding
}

type Shown = Pick<Artifact, 'title' | 'mime' | 'source'> & { bytes: Buffer }

export const MAX_CONTENT_BYTES = 1024 * 1024
const MAX_PANEL_BYTES = 64 * 1024
const MAX_LISTED = 500

export class Artifacts {
  readonly #store: Pick<Store, 'query' | 'transaction' | 'cleanRecord'>
  readonly #dataDir: string
  readonly #events: Pick<EventBus, 'publish'>
  readonly #snapshots: Snapshots
  /** Each artifact takes one presentation at a time, or two would get the same version number. */
  readonly #turns = new SerialQueues()

  constructor(
    store: Pick<Store, 'query' | 'transaction' | 'cleanRecord'>,
    dataDir: string,
    events: Pick<EventBus, 'publish'>,
  ) {
    this.#store = store
    this.#dataDir = dataDir
    this.#events = events
    this.#snapshots = new Snapshots(dataDir)
  }

  /** A refusal leaves nothing behind. */
  async present(
    owner: string,
    { path, requested, title }: FileToPresent,
    context: ArtifactContext,
  ): Promise<Presented> {
    const names = [requested ?? path, path]
    const sensitive = names.find((name) => sensitivePath(name.replace(KEYNOTE_ENDING, '')))
    if (sensitive) throw new ArtifactRefusedError(zhCN.artifacts.sensitive(sensitive))

    const id = idOf([owner, 'file', ...placeOf(context), path].join('\n'))
    return this.#turns.run(id, async () => {
      const bytes = await readPresentedFile(path)
      if (names.some((name) => KEYNOTE_ENDING.test(name)) && !isArchive(bytes)) {
        throw new ArtifactRefusedError(zhCN.artifacts.sensitive(path))
      }
      const shown = { bytes, title: title?.trim() || basename(path), mime: mimeOf(path), source: path }
      return this.#snapshot(owner, id, shown, context)
    })
  }

  async presentContent(owner: string, content: ContentToPresent, context: ArtifactContext): Promise<Presented> {
    const { kind, text, language } = content
    const bytes = Buffer.from(text)
    if (bytes.length > MAX_CONTENT_BYTES) {
      throw new ArtifactRefusedError(zhCN.artifacts.contentTooLarge(MAX_CONTENT_BYTES), 413)
    }
    const title = content.title.trim()
    const source = kind === 'code' && language ? `content:code:${language}` : `content:${kind}`
    const id = idOf(JSON.stringify([owner, 'content', ...placeOf(context), kind, title]))
    const shown = { bytes, title, mime: CONTENT_TYPES[kind], source }
    return this.#turns.run(id, () => this.#snapshot(owner, id, shown, context))
  }

  /** The one card that shows this run's output as it grows. */
  async followCommand(
    owner: string,
    run: { id: string; command: string },
    context: ArtifactContext,
  ): Promise<Artifact> {
    const id = idOf([owner, 'command', run.id].join('\n'))
    const title = zhCN.artifacts.commandTitle(this.#store.cleanRecord(owner, run.command))
    const [created] = await this.#artifacts(
      `insert into artifacts (id, owner, agent_id, thread_id, task_id, kind, title, mime, source)
       values ($1, $2, $3, $4, $5, 'command', $6, 'text/plain', $7)
       on conflict (id) do nothing returning ${ARTIFACT}`,
      [id, owner, context.agentId, context.threadId, context.taskId, title, run.id],
    )
    if (created) this.#announce(owner, created)
    return created ?? this.get(owner, id)
  }

  /** The latest change first. */
  list(owner: string, { agentId, threadId }: { agentId?: string; threadId?: string } = {}): Promise<Artifact[]> {
    return this.#artifacts(
      `select ${ARTIFACT} from artifacts
       where owner = $1 and ($2::text is null or agent_id = $2) and ($3::text is null or thread_id = $3)
       order by updated_at desc, id limit ${MAX_LISTED}`,
      [owner, agentId, threadId],
    )
  }

  async get(owner: string, id: string): Promise<Artifact> {
    const [artifact] = await this.#artifacts(`select ${ARTIFACT} from artifacts where owner = $1 and id = $2`, [
      owner,
      id,
    ])
    if (!artifact) throw new ArtifactNotFoundError()
    return artifact
  }

  /** The oldest first. */
  async versions(owner: string, id: string): Promise<ArtifactVersion[]> {
    await this.get(owner, id)
    return this.#versions(id, 'order by version')
  }

  /** The size of the version, or of the current one. A command's output has no fixed size. */
  async size(owner: string, id: string, version?: number): Promise<number | undefined> {
    const artifact = await this.get(owner, id)
    return artifact.kind === 'command' ? undefined : (await this.#version(artifact, version)).size
  }

  /** Fails with 409 rather than give a byte of a changed snapshot. A command's output takes no range. */
  async read(owner: string, id: string, version?: number, range?: ByteRange): Promise<ArtifactContent> {
    const artifact = await this.get(owner, id)
    if (artifact.kind === 'command') return this.#readOutput(owner, artifact, version)
    const recorded = await this.#version(artifact, version)
    const bytes = await this.#snapshots.read(id, recorded, range)
    const whole = artifact.mime.startsWith('text/') && (range ? await this.#snapshots.read(id, recorded) : bytes)
    const encoding = whole ? encodingOf(whole) : undefined
    return { artifact, bytes, size: recorded.size, sha256: recorded.sha256, encoding }
  }

  /** What the window has saved of an agent's panel. The server never looks into it. */
  async panel(owner: string, agentId: string): Promise<object | undefined> {
    const { rows } = await this.#store.query<{ state: object }>(
      'select state from panel_state where owner = $1 and agent_id = $2',
      [owner, agentId],
    )
    return rows[0]?.state
  }

  async savePanel(owner: string, agentId: string, state: object): Promise<void> {
    const text = JSON.stringify(state)
    if (Buffer.byteLength(text) > MAX_PANEL_BYTES) throw new ArtifactRefusedError(zhCN.artifacts.panelTooLarge, 413)
    // Without the escaped backslashes, what is left of this escape stands for a real NUL.
    if (text.replaceAll('\\\\', '').includes('\\u0000')) throw new ArtifactRefusedError(zhCN.artifacts.panelInvalid)
    await this.#store.query(
      `insert into panel_state (owner, agent_id, state) values ($1, $2, $3::jsonb)
       on conflict (owner, agent_id) do update set state = excluded.state, updated_at = now()`,
      [owner, agentId, jsonb(this.#store.cleanRecord(owner, state))],
    )
  }

  /** What a task made stays with the task. Answers the ids to give to `dropSnapshots` after the commit. */
  async removeAgentIn(query: Query, owner: string, agentId: string): Promise<string[]> {
    await query('delete from panel_state where owner = $1 and agent_id = $2', [owner, agentId])
    const { rows } = await query<{ id: string }>(
      'delete from artifacts where owner = $1 and agent_id = $2 and task_id is null returning id',
      [owner, agentId],
    )
    return rows.map(({ id }) => id)
  }

  async dropSnapshots(ids: readonly string[]): Promise<void> {
    await Promise.all(ids.map((id) => this.#snapshots.removeAll(id)))
  }

  async #snapshot(owner: string, id: string, given: Shown, context: ArtifactContext): Promise<Presented> {
    // The bytes stay as they are: without its keys, a configuration is of no use to whoever saves it from its card.
    const shown = this.#store.cleanRecord(owner, given)
    const sha256 = sha256Hex(shown.bytes)
    const [newest] = await this.#versions(id, 'order by version desc limit 1')
    const added = newest?.sha256 !== sha256
    if (newest && !added) await this.#touch(id, newest, shown, context)
    else await this.#addVersion(owner, id, { version: (newest?.version ?? 0) + 1, sha256 }, shown, context)

    const artifact = await this.get(owner, id)
    this.#announce(owner, artifact)
    return { artifact, version: await this.#version(artifact), added, previous: newest }
  }

  async #touch(id: string, newest: ArtifactVersion, { bytes, source }: Shown, { taskId }: ArtifactContext) {
    if (!(await this.#snapshots.intact(id, newest))) await this.#snapshots.write(id, newest.version, bytes)
    await this.#store.query('update artifacts set source = $2, task_id = $3, updated_at = now() where id = $1', [
      id,
      source,
      taskId,
    ])
  }

  async #addVersion(
    owner: string,
    id: string,
    { version, sha256 }: Pick<ArtifactVersion, 'version' | 'sha256'>,
    { bytes, title, mime, source }: Shown,
    { agentId, threadId, taskId }: ArtifactContext,
  ): Promise<void> {
    await this.#snapshots.write(id, version, bytes)
    try {
      await this.#store.transaction(async (query) => {
        await query(
          `insert into artifacts (id, owner, agent_id, thread_id, task_id, kind, title, mime, source, current_version)
           values ($1, $2, $3, $4, $5, 'file', $6, $7, $8, $9)
           on conflict (id) do update set task_id = $5, title = $6, source = $8, current_version = $9, updated_at = now()`,
          [id, owner, agentId, threadId, taskId, title, mime, source, version],
        )
        await query(
          'insert into artifact_versions (artifact_id, version, sha256, size, path) values ($1, $2, $3, $4, $5)',
          [id, version, sha256, bytes.length, snapshotPath(id, version)],
        )
      })
    } catch (error) {
      await this.#snapshots.removeVersion(id, version)
      throw error
    }
  }

  async #readOutput(owner: string, artifact: Artifact, version = 0): Promise<ArtifactContent> {
    if (version !== 0) throw new ArtifactNotFoundError(zhCN.artifacts.versionNotFound(version))
    const { rows } = await this.#store.query<{ id: string }>(
      'select id from command_runs where owner = $1 and id = $2',
      [owner, artifact.source],
    )
    if (!rows[0]) throw new ArtifactNotFoundError()
    const bytes = await logTail(commandLog(this.#dataDir, rows[0].id))
    return { artifact, bytes, size: bytes.length }
  }

  #announce(owner: string, { id, kind, agentId, threadId, taskId, title, currentVersion }: Artifact): void {
    const artifactVersion = currentVersion
    this.#events.publish(owner, 'artifact.updated', { id, kind, agentId, threadId, taskId, title, artifactVersion })
  }

  async #artifacts(...statement: Parameters<Query>): Promise<Artifact[]> {
    const { rows } = await this.#store.query<Dated<Artifact, 'createdAt' | 'updatedAt'>>(...statement)
    return rows.map((row) => ({
      ...row,
      createdAt: row.createdAt.toISOString(),
      updatedAt: row.updatedAt.toISOString(),
    }))
  }

  async #version({ id, currentVersion }: Artifact, version = currentVersion): Promise<ArtifactVersion> {
    const [found] = await this.#versions(id, 'and version = $2', version)
    if (!found) throw new ArtifactNotFoundError(zhCN.artifacts.versionNotFound(version))
    return found
  }

  async #versions(id: string, clause: string, ...values: number[]): Promise<ArtifactVersion[]> {
    const { rows } = await this.#store.query<Dated<ArtifactVersion, 'createdAt'>>(
      `select version, sha256, size, created_at as "createdAt" from artifact_versions where artifact_id = $1 ${clause}`,
      [id, ...values],
    )
    return rows.map((row) => ({ ...row, createdAt: row.createdAt.toISOString() }))
  }
}

const ARTIFACT = `id, kind, agent_id as "agentId", thread_id as "threadId", task_id as "taskId", title, mime, source,
  current_version as "currentVersion", created_at as "createdAt", updated_at as "updatedAt"`

type Dated<Row, Times extends keyof Row> = Omit<Row, Times> & Record<Times, Date>

/** Four bytes tell: a key may begin with the two letters. */
function isArchive(bytes: Buffer): boolean {
  return bytes.toString('latin1', 0, 4) === 'PK\x03\x04'
}

function idOf(key: string): string {
  return sha256Hex(key).slice(0, 32)
}

function placeOf({ agentId, threadId, routineId, taskId }: ArtifactContext): string[] {
  return [agentId, threadId ?? '', routineId ?? taskId ?? '']
}
