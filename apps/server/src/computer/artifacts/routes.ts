/*
 * Answers requests for the things agents have made, and keeps one panel state for each agent of an
 * owner. Parameters are parsed with Zod before they reach `artifacts`, and the owner comes from
 * the request's context, not from the query. For content, the size is asked first, the `Range`
 * header is measured against it, and then the bytes are read and given headers that depend on
 * their type and on where the browser will show them. The list turns artifacts, PDFs and result
 * documents into one shape, `Listed`, so that they can be sorted together.
 */
import { extname } from 'node:path'
import { ARTIFACT_SANDBOX } from '@assistant/domain/artifacts'
import { Hono } from 'hono'
import { z } from 'zod'
import type { Agents } from '#chat/agents/registry.ts'
import type { Auth } from '#core/access/auth.ts'
import type { Kind, Store } from '#core/db/store.ts'
import { unlessNotFound } from '#core/errors.ts'
import type { FileRecord, Files } from '#core/files/files.ts'
import { readJson } from '#core/http/body.ts'
import { inlineDisposition } from '#core/http/disposition.ts'
import type { AppEnv } from '#core/http/env.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import type { TextEncoding } from '#core/util/encoding.ts'
import type { ArtifactContent, Artifacts } from './artifacts.ts'
import { byteRange } from './byte-range.ts'
import { inCard } from './in-card.ts'
import { displayPath } from './paths.ts'
import type { Artifact } from './types.ts'

/**
 * Narrowed to the methods that the routes call, so a test can pass small objects.
 */
interface ArtifactRoutesOptions {
  artifacts: Pick<Artifacts, 'list' | 'get' | 'versions' | 'size' | 'read' | 'panel' | 'savePanel'>
  agents: Pick<Agents, 'holding'>
  files: Pick<Files, 'list'>
  store: Pick<Store, 'listMembers'>
  auth: Pick<Auth, 'sign'>
}

/** One list holds all that agents have made: artifacts, the PDF library, and the result documents of tasks. */
interface Listed extends Omit<Artifact, 'kind'> {
  kind: Artifact['kind'] | 'document'
  /**
   * Null for a result document, which has no content to link to.
   */
  url: string | null
  summary?: string
}

/**
 * Older or sparser records may lack the partial members; `listedDocument` fills in an agent, a
 * thread and a task.
 */
type ResultDocument = Pick<Artifact, 'id' | 'title' | 'createdAt'> &
  Partial<Pick<Listed, 'agentId' | 'threadId' | 'taskId' | 'summary'>>

/**
 * Both the kind to read from the store and the `source` that the list shows for such an entry.
 */
const RESULT_DOCUMENTS: Kind<ResultDocument> = 'agent-artifacts'
/**
 * Keep this in step with `ResultDocument`: `listedDocument` reads exactly these members.
 */
const DOCUMENT_MEMBERS = ['id', 'title', 'createdAt', 'agentId', 'threadId', 'taskId', 'summary'] as const

/** A page runs its own inline scripts, in an origin of its own, and loads nothing. */
export const CONFINEMENT = `sandbox ${ARTIFACT_SANDBOX}; default-src 'none'; script-src 'unsafe-inline'; img-src data:; style-src 'unsafe-inline'`

const agentIdSchema = z.string().min(1).max(200)
/**
 * An empty `?agentId=` is refused, not taken as no filter.
 */
const listQuery = z.object({ agentId: agentIdSchema.optional(), threadId: z.string().min(1).max(500).optional() })
const panelQuery = z.object({ agentId: agentIdSchema.default(DEFAULT_AGENT) })
/**
 * Coerced, as a path segment is text: "1.5" fails as no integer, while "1e3" passes as 1000. Zero
 * is allowed because a command's output is version 0.
 */
const versionSchema = z.coerce.number().int().min(0).max(1_000_000)
/**
 * An object with any members. The values aren't looked into, but a list is refused.
 */
const panelSchema = z.record(z.string(), z.unknown())

/** Mounted at "/api". */
export function artifactRoutes({ artifacts, agents, files, store, auth }: ArtifactRoutesOptions): Hono<AppEnv> {
  // The handlers call `list`, `listed` and `link`, which stand after this `return`. That works
  // because function declarations are hoisted.
  return new Hono<AppEnv>()
    .get('/artifacts', async (c) => c.json({ artifacts: await list(c.var.owner, listQuery.parse(c.req.query())) }))
    .get('/artifacts/:id', async (c) => {
      const [owner, id] = [c.var.owner, c.req.param('id')]
      const artifact = listed(owner, await artifacts.get(owner, id))
      const versions = await artifacts.versions(owner, id)
      // Every version gets a signed link of its own, while the artifact's `url` leads to its
      // newest one.
      return c.json({ artifact, versions: versions.map((one) => ({ ...one, url: link(owner, id, one.version) })) })
    })
    .get('/artifacts/:id/versions/:version/content', async (c) => {
      const [owner, id, version] = [c.var.owner, c.req.param('id'), versionSchema.parse(c.req.param('version'))]
      // Undefined when there is no settled size, as for a command's output. A `Range` header is
      // then ignored and everything is sent with 200.
      const size = await artifacts.size(owner, id, version)
      const range = size === undefined ? undefined : byteRange(c.req.header('Range'), size)
      if (range === 'unsatisfiable') return c.body(null, 416, { 'Content-Range': `bytes */${size}` })

      const content = await artifacts.read(owner, id, version, range)
      // Both ends are included: "bytes=8-500" of 10 bytes becomes "bytes 8-9/10".
      if (range) c.header('Content-Range', `bytes ${range.start}-${range.end}/${size}`)
      const { artifact, bytes, encoding } = content
      // Browsers set this header themselves and let no page script change it. It tells a page
      // being shown from one fetched as data.
      const destination = c.req.header('Sec-Fetch-Dest')
      const headers = headersOf(content, destination)
      const isShown = destination === 'iframe' || destination === 'document'
      // Only a whole HTML page that is about to be shown goes on to `inCard`. Anything else is
      // sent as stored, so that it agrees with its hash and its ranges.
      if (range || !isShown || artifact.mime !== 'text/html') return c.body(bytes, range ? 206 : 200, headers)
      // Other bytes than those that the hash and any later range are of.
      const { ETag, ...others } = headers
      // The long caching stays in force. `Vary` in the headers keeps this form apart from the
      // stored bytes that a `fetch` of the same address gets.
      return c.body(inCard(bytes, encoding), 200, { ...others, 'Accept-Ranges': 'none' })
    })
    .get('/panel', async (c) => {
      const { agentId } = panelQuery.parse(c.req.query())
      // JSON drops an undefined member, so an agent without a saved panel gets an explicit null.
      return c.json({ agentId, state: (await artifacts.panel(c.var.owner, agentId)) ?? null })
    })
    .put('/panel', async (c) => {
      // The agent stands in the query because the body as a whole is the state.
      const { agentId } = panelQuery.parse(c.req.query())
      const state = await readJson(c, panelSchema)
      const { owner } = c.var
      // A page may still save the panel of an agent that it has just deleted.
      await unlessNotFound(agents.holding(owner, agentId, () => artifacts.savePanel(owner, agentId, state)))
      return c.json({ agentId, state })
    })

  async function list(owner: string, { agentId, threadId }: z.output<typeof listQuery>): Promise<Listed[]> {
    const entries = (await artifacts.list(owner, { agentId, threadId })).map((artifact) => listed(owner, artifact))
    // With a thread given, only artifacts are listed: a PDF belongs to no thread, and documents
    // are left out even if they name one.
    if (!threadId) {
      const [pdfs, documents] = await Promise.all([
        files.list(owner),
        store.listMembers(owner, RESULT_DOCUMENTS, DOCUMENT_MEMBERS),
      ])
      const others = [...pdfs.map(listedPdf), ...documents.map(listedDocument)]
      // Filtered after the conversion, so that an entry without an agent already counts as the
      // default agent's.
      entries.push(...others.filter((entry) => !agentId || entry.agentId === agentId))
    }
    // ISO timestamps begin with the year and so sort as text; comparing `b` with `a` puts the
    // latest first.
    return entries.sort((a, b) => b.updatedAt.localeCompare(a.updatedAt))
  }

  function listed(owner: string, artifact: Artifact): Listed {
    const { id, kind, source, currentVersion } = artifact
    // Written content has the kind "file" too, but its source is a label such as "content:web",
    // which must not be treated as a path. `fileNameOf` makes the same distinction.
    const isPath = kind === 'file' && !source.startsWith('content:')
    return { ...artifact, source: isPath ? displayPath(source) : source, url: link(owner, id, currentVersion) }
  }

  function link(owner: string, id: string, version: number): string {
    // The "/api" is spelt out because the link must be complete, and these routes don't know where
    // they are mounted. The path has to match the content route above.
    return auth.sign(owner, `/api/artifacts/${encodeURIComponent(id)}/versions/${version}/content`)
  }
}

/**
 * The library keeps no agent or thread, so its PDFs go to the default agent. Their `url` is taken
 * over from the record and isn't made by `link`.
 */
function listedPdf({ id, name, mimeType, createdAt, url }: FileRecord): Listed {
  const place = { agentId: DEFAULT_AGENT, threadId: null, taskId: null }
  return { id, kind: 'file', ...place, title: name, mime: mimeType, source: 'files', ...unchanging(createdAt), url }
}

function listedDocument({ id, agentId, threadId, taskId, title, summary, createdAt }: ResultDocument): Listed {
  const place = { agentId: agentId ?? DEFAULT_AGENT, threadId: threadId ?? null, taskId: taskId ?? null }
  const content = { title, summary, mime: 'application/json', source: RESULT_DOCUMENTS }
  return { id, kind: 'document', ...place, ...content, ...unchanging(createdAt), url: null }
}

/**
 * For entries without versions. `updatedAt` repeats the creation time because the list sorts by
 * it.
 */
function unchanging(createdAt: string) {
  return { currentVersion: 1, createdAt, updatedAt: createdAt }
}

function headersOf({ artifact, sha256, encoding }: ArtifactContent, destination?: string): Record<string, string> {
  const { mime } = artifact
  // Confined, a browser starts no PDF viewer, and its player may not ask for the file again.
  const confined = !/^(application\/pdf$|video\/|audio\/)/.test(mime)
  // Spreading `false` adds nothing, so an exempt type gets neither confining header. A `sha256`
  // marks a stored version, whose bytes stay the same under its number and can be cached for a
  // year (31,536,000 seconds). Without one the content may still change, so it isn't stored and
  // offers no ranges.
  return {
    ...(confined && { 'Content-Security-Policy': CONFINEMENT }),
    // A page's script could send its words out by WebRTC. In a tab of its own this would stop the page's links too.
    ...(confined && destination !== 'document' && { 'Connection-Allowlist': '()' }),
    Vary: 'Sec-Fetch-Dest',
    'X-Content-Type-Options': 'nosniff',
    'Content-Type': mime.startsWith('text/') ? `${mime}${charsetOf(mime, encoding)}` : mime,
    'Content-Disposition': inlineDisposition(fileNameOf(artifact)),
    ...(sha256
      ? { 'Accept-Ranges': 'bytes', ETag: `"${sha256}"`, 'Cache-Control': 'private, max-age=31536000, immutable' }
      : { 'Accept-Ranges': 'none', 'Cache-Control': 'no-store' }),
  }
}

/** An HTML page in another encoding names that itself. */
function charsetOf(mime: string, encoding: TextEncoding = 'utf-8'): string {
  // A charset in the header outranks the page's own `<meta>`, so it is left out there. A CSV file
  // in GB18030 gets "; charset=gb18030", having no other way to say so.
  return encoding !== 'utf-8' && mime === 'text/html' ? '' : `; charset=${encoding}`
}

/** Of what an agent has written, by its source. Code may be in any language, and is saved under its title alone. */
const WRITTEN_ENDINGS: Record<string, string> = {
  'content:web': '.html',
  'content:svg': '.svg',
  'content:markdown': '.md',
  'content:mermaid': '.mmd',
}

/** The system opens a file by its ending, which an agent's title lacks. */
function fileNameOf({ kind, title, source }: Artifact): string {
  const isPath = kind === 'file' && !source.startsWith('content:')
  const ending = isPath ? extname(source) : (WRITTEN_ENDINGS[source] ?? '')
  // Every text ends with an empty ending, so a title stays as it is when the source gives none, as
  // for code.
  return title.toLowerCase().endsWith(ending.toLowerCase()) ? title : title + ending
}
