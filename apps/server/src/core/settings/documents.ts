/** The `settings` table: one JSON document for each owner and module. */
import { jsonb, type Store } from '../db/store.ts'

/** The document that holds the model settings, which have routes of their own. */
export const MODELS_MODULE = 'models'

/** `undefined` when the module was never written. */
export async function readSettingsDocument(
  store: Pick<Store, 'query'>,
  owner: string,
  module: string,
): Promise<Record<string, unknown> | undefined> {
  const { rows } = await store.query<{ json: Record<string, unknown> }>(
    'select json from settings where owner = $1 and module = $2',
    [owner, module],
  )
  return rows[0]?.json
}

/** Replaces the document whole. */
export async function writeSettingsDocument(
  store: Pick<Store, 'query'>,
  owner: string,
  module: string,
  document: Record<string, unknown>,
): Promise<void> {
  await store.query(
    `insert into settings (owner, module, json) values ($1, $2, $3::jsonb)
     on conflict (owner, module) do update set json = excluded.json, updated_at = now()`,
    [owner, module, jsonb(document)],
  )
}
