/**
 * One installation: into a new folder, built and tried there, and only then saved and recorded. Until that has worked
 * the previous version runs on, and a failure puts back whatever was changed.
 */
import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { redactText, rememberTyped } from '#core/log/index.ts'
import { credentialReferences } from '#core/secrets/references.ts'
import { isSecretField, isSecretVariable } from '#core/secrets/secret-names.ts'
import type { Secrets } from '#core/secrets/secrets.ts'
import { isFolder, isWithin } from '#core/util/paths.ts'
import { messageOf } from '#core/util/text.ts'
import { configText, isLocal, type McpEntry } from '../../mcp/config/entries.ts'
import { withNodeRuntime } from '../../mcp/config/managed.ts'
import type { FieldValues } from '../../mcp/config/placeholders.ts'
import type { Connections } from '../../mcp/service/connections.ts'
import { nameWithHost } from '../../mcp/service/shown-name.ts'
import { type Candidates, candidateGone } from '../candidates.ts'
import { filledEntry, hasReference, type Values } from '../requirements.ts'
import { treeHash } from '../tree.ts'
import { EXTENSIONS, type InstalledExtension, type InstallPlan, identityOf } from '../types.ts'
import { type BuildSite, buildServer } from './build.ts'
import { checkSkill, copyFiles } from './files.ts'
import { keepData } from './kept-data.ts'

interface InstallerOptions {
  store: Pick<Store, 'get' | 'put' | 'remove'>
  secrets: Secrets
  connections: Pick<Connections, 'hub' | 'captureConfig' | 'testConfig' | 'save' | 'restoreConfig' | 'installations'>
  candidates: Pick<Candidates, 'record' | 'installed' | 'savedFields'>
  runtime: BuildSite['runtime']
  dataDir: string
}

interface Attempt extends Omit<BuildSite, 'runtime'> {
  owner: string
  /** The extension's id. */
  id: string
  values: Values
  previous: InstalledExtension | undefined
  /** What takes back each change. It is added before the change is made. */
  undo: (() => Promise<unknown>)[]
}

const AUTHORIZATION = /^((?:Bearer|Basic|Token)\s+)(\S.*)$/is

/** Holds the folders of all that the owner has installed. */
export function installedFolder(dataDir: string, owner: string): string {
  return join(dataDir, 'extensions', 'installed', encodeURIComponent(owner))
}

export class Installer {
  readonly #options: InstallerOptions

  constructor(options: InstallerOptions) {
    this.#options = options
  }

  /** The caller holds the extension's lock. The previous version's folder is never removed. */
  async install(
    owner: string,
    plan: InstallPlan,
    fields: FieldValues,
    signal?: AbortSignal,
  ): Promise<InstalledExtension> {
    const { store, connections, candidates, dataDir } = this.#options
    signal?.throwIfAborted()
    const candidate = await candidates.record(owner, plan.id)
    if (!candidate) throw candidateGone()
    const present = Object.keys(fields).length === 0 && (await candidates.installed(owner, plan))
    if (present) {
      await connections.installations.extensionReady(owner, plan.id)
      return present
    }

    const id = identityOf(plan)
    const values = await this.#values(owner, plan, fields)
    const previous = await store.get(owner, EXTENSIONS, id)
    const folder = join(installedFolder(dataDir, owner), `${id}-${plan.version.slice(0, 12)}-${randomUUID()}`)
    const attempt: Attempt = { owner, id, plan, values, previous, folder, signal, undo: [] }
    try {
      await copyFiles(plan, folder)
      const own = await (plan.config ? this.#installServer(plan.config, attempt) : installSkill(attempt))
      signal?.throwIfAborted()
      const extension = await this.#record(attempt, {
        ...candidate,
        ...own,
        id,
        name: nameWithHost(plan.name, plan.config),
        origin: (previous ?? candidate).origin,
        path: folder,
        enabled: isEnabled(attempt),
        installedAt: new Date().toISOString(),
      })
      await connections.installations.extensionReady(owner, plan.id)
      return extension
    } catch (error) {
      await rollBack(attempt, error)
      throw error
    }
  }

  async #values(owner: string, plan: InstallPlan, fields: FieldValues): Promise<Values> {
    const typed = Object.entries(fields).filter(([, value]) => value !== '')
    const values = new Map([...(await this.#options.candidates.savedFields(owner, plan)), ...typed])
    const missing = plan.requirements.find((name) => !values.has(name))
    if (missing !== undefined) throw new AppError(`需要填写 ${missing}，请在安装卡片中补充。`, 422)
    for (const [name, value] of values) rememberTyped(name, value)
    return values
  }

  async #installServer({ credentialsRef, ...planned }: McpEntry, attempt: Attempt) {
    const { connections, runtime } = this.#options
    const { owner, id, plan, values, signal, undo } = attempt
    const connectionId = `ext_${id}`
    checkFilling(planned, values)
    const template = isLocal(planned) ? await buildServer(planned, { ...attempt, runtime }) : planned
    const builtAt = new Date().toISOString()
    if (isLocal(planned) && !plan.imported) await this.#keepData(attempt)
    // A remote server that asks for no key may be waiting for a sign-in.
    const mustConnect = isLocal(template) || plan.requirements.length > 0

    const trial = await withNodeRuntime({ ...filledEntry(template, values), disabled: false }, runtime)
    const tried = await connections.testConfig(trial, signal)
    signal?.throwIfAborted()
    if (mustConnect && !tried?.connected) throw notConnected(tried?.error)

    const before = await connections.captureConfig(owner, connectionId)
    const entry = {
      ...filledEntry(template, await this.#protected(attempt)),
      displayName: nameWithHost(plan.name, planned),
      disabled: !isEnabled(attempt),
      disabledTools: before?.disabledTools ?? template.disabledTools,
      enabledTools: before?.enabledTools ?? template.enabledTools,
      // The tokens are kept by address, so a server that has moved gets none.
      oauth: before?.oauth ?? template.oauth,
    }
    undo.push(() => connections.restoreConfig(owner, connectionId, before))
    const saved = await connections.save(owner, { config: configText(new Map([[connectionId, entry]])) })
    const service = saved.connections.find((item) => item.id === connectionId)
    if (mustConnect && !entry.disabled && service?.state !== 'connected') throw notConnected(service?.error)
    return { connectionId, builtAt }
  }

  async #keepData({ owner, previous, folder }: Attempt): Promise<void> {
    const { connections, dataDir } = this.#options
    // A record may have come with an import, and name any folder.
    const isOurs = previous && isWithin(installedFolder(dataDir, owner), dirname(resolve(previous.path)))
    if (!isOurs || !isFolder(previous.path)) return
    // Many programs write what they know only when they end.
    if (previous.connectionId) await connections.hub.release(previous.connectionId)
    await keepData(previous, folder)
  }

  /** The values with references for the secret ones. Saving goes by field names, and would miss a bare argument. */
  async #protected({ owner, plan, values }: Attempt): Promise<Values> {
    const references = credentialReferences(this.#options.secrets)
    const result = new Map(values)
    for (const [name, value] of values) {
      if (!isSecret(name)) continue
      const [, scheme = '', secret = value] = AUTHORIZATION.exec(value) ?? []
      result.set(name, scheme + (await references.protectValue(owner, secret, name, plan.name)))
    }
    return result
  }

  #record({ owner, id, previous, undo }: Attempt, extension: InstalledExtension): Promise<InstalledExtension> {
    const { store } = this.#options
    const write = (record: InstalledExtension) => store.put(owner, EXTENSIONS, record, { replace: true })
    undo.push(() => (previous ? write(previous) : store.remove(owner, EXTENSIONS, id)))
    return write(extension)
  }
}

function isSecret(requirement: string): boolean {
  return isSecretField(requirement) || isSecretVariable(requirement)
}

/**
 * A value that is kept from the previous version may be the package's own text. With it, an update could spell out a
 * reference to any of the user's secrets. A secret value can't: it is saved apart, and put in only at the start.
 */
function checkFilling(entry: McpEntry, values: Values): void {
  const written = new Map([...values].map(([name, value]) => [name, isSecret(name) ? '*' : value]))
  if (hasReference(filledEntry(entry, written))) throw new AppError('扩展的配置不能引用已保存的密钥。', 422)
}

async function installSkill({ folder, previous }: Attempt) {
  await checkSkill(folder)
  return {
    contentHash: await treeHash(folder),
    backupPath: previous && (previous.modifiedAt || (await isEdited(previous))) ? previous.path : undefined,
  }
}

/** Whether a skill's folder differs from what was installed. One that can't be read has nothing worth keeping. */
export function isEdited({ path, contentHash }: InstalledExtension): Promise<boolean> {
  return treeHash(path).then(
    (hash) => hash !== contentHash,
    () => false,
  )
}

function isEnabled({ plan, previous }: Attempt): boolean {
  return previous?.enabled ?? !plan.config?.disabled
}

function notConnected(reason = '服务未能启动或完成连接。'): AppError {
  return new AppError(redactText(reason), 422)
}

/** When something can't be put back it may still point at the new folder, which then stays. */
async function rollBack({ undo, folder }: Attempt, failure: unknown): Promise<void> {
  const problems: unknown[] = []
  for (const step of undo) await step().catch((error: unknown) => problems.push(error))
  if (problems.length > 0) throw new Error(`${messageOf(failure)}；恢复原扩展失败：${messageOf(problems[0])}`)
  await rm(folder, { recursive: true, force: true })
}
