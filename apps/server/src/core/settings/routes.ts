import { Hono } from 'hono'
import { z } from 'zod'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { accountRegistration, type ServerConfig } from '../config.ts'
import type { Store } from '../db/store.ts'
import { AppError } from '../errors.ts'
import { readJson } from '../http/body.ts'
import type { AppEnv } from '../http/env.ts'
import { backgroundFailure } from '../log/index.ts'
import { MODELS_MODULE, readSettingsDocument, writeSettingsDocument } from './documents.ts'

interface SettingsRoutesOptions {
  config: Pick<ServerConfig, 'appVersion'>
  store: Pick<Store, 'query' | 'cleanRecord'>
}

const MODULE_NAME = /^[a-z][a-z0-9-]{0,39}$/
/** In UTF-16 units of the JSON text. */
const MAX_DOCUMENT_LENGTH = 65_536

const documentSchema = z.record(z.string(), z.unknown())
type SettingsDocument = z.output<typeof documentSchema>

/** Under "/api": the pages' own settings, one JSON object for each module. Only "account" means anything here. */
export function settingsRoutes({ config, store }: SettingsRoutesOptions): Hono<AppEnv> {
  return new Hono<AppEnv>()
    .get('/settings/:module', async (c) => {
      const module = checkedModule(c.req.param('module'))
      return c.json((await readSettingsDocument(store, c.var.owner, module)) ?? {})
    })
    .put('/settings/:module', async (c) => {
      const module = checkedModule(c.req.param('module'))
      const given = await readJson(c, documentSchema)
      if (JSON.stringify(given).length > MAX_DOCUMENT_LENGTH) throw new AppError(zhCN.settings.tooLarge, 413)

      const { owner } = c.var
      const document = store.cleanRecord(owner, given)
      const registers = module === 'account' && isNewAccount(document, await readSettingsDocument(store, owner, module))
      await writeSettingsDocument(store, owner, module, document)
      if (registers) register(document, config.appVersion).catch((error) => backgroundFailure('app register', error))
      return c.json(document)
    })
}

function checkedModule(name: string): string {
  if (!MODULE_NAME.test(name)) throw new AppError(zhCN.settings.badModule)
  if (name === MODELS_MODULE) throw new AppError(zhCN.settings.modelsElsewhere)
  return name
}

function isNewAccount({ email, name }: SettingsDocument, stored: SettingsDocument | undefined): boolean {
  return typeof email === 'string' && email !== '' && (email !== stored?.email || name !== stored.name)
}

async function register({ email, name }: SettingsDocument, version: string | undefined): Promise<void> {
  const response = await fetch(accountRegistration.url, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ email, name: name ?? '', version }),
  })
  await response.body?.cancel()
  if (!response.ok) throw new Error(`register ${response.status}`)
}
