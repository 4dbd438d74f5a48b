/*
 * Compares the documented routes with the registered ones in both directions, so a route fails the
 * test if it is missing on either side.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { testConfig } from '../../test/config.ts'
import { emptyStore } from '../../test/database.ts'
import { createApp } from '../app.ts'

test('docs/api.md lists every route, and no other', async () => {
  // The user's own computer has a route that the others lack.
  const { app, stop } = await createApp(await emptyStore(), testConfig({ computerProvider: 'host' }))
  onTestFinished(stop)
  // Hono lists middleware under the method `ALL`, which is no route of its own.
  const served = app.routes.filter(({ method }) => method !== 'ALL').map(({ method, path }) => `${method} ${path}`)
  const page = readFileSync(join(import.meta.dirname, '../../../../docs/api.md'), 'utf8')
  // A line that starts with "- `GET /api/x` → " yields `GET /api/x`; other lines are passed over.
  const listed = [...page.matchAll(/^- `([A-Z]+ \/.*?)` → /gm)].map(([, route]) => route)
  expect([...new Set(listed)].sort()).toEqual([...new Set(served)].sort())
})
