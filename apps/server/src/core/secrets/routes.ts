import { Hono } from 'hono'
import { z } from 'zod'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { AppError } from '../errors.ts'
import { readJson } from '../http/body.ts'
import type { AppEnv } from '../http/env.ts'
import { rememberSecret } from '../log/index.ts'
import { credentialReferences, isCredentialName } from './references.ts'
import { type Secrets, secretName } from './secrets.ts'
import { isWebhookSecret } from './webhook-secret.ts'

interface SecretRoutesOptions {
  secrets: Secrets
  /** Whoever uses the secret has to read it again. */
  onChanged(name: string): Promise<void>
}

const secretBody = z.object({ value: z.string().trim().min(1).max(8192) })

/** Mounted at "/api". A value goes in and never comes out again. */
export function secretRoutes({ secrets, onChanged }: SecretRoutesOptions): Hono<AppEnv> {
  const references = credentialReferences(secrets)
  return new Hono<AppEnv>()
    .get('/secrets', async (c) => {
      const all = await secrets.list(c.var.owner)
      // The keys of webhook routines are managed with their routines.
      return c.json({ secrets: all.filter(({ name }) => !isWebhookSecret(name)) })
    })
    .put('/secrets/:name', async (c) => {
      const name = checked(c.req.param('name'))
      const { value } = await readJson(c, secretBody)
      // An agent may read the file from which it was copied before anything uses it.
      rememberSecret(value)
      await secrets.set(c.var.owner, name, value)
      await onChanged(name)
      if (isCredentialName(name)) await references.onSaved?.(c.var.owner, [{ name, value }])
      return c.json({ name, saved: true })
    })
    .delete('/secrets/:name', async (c) => {
      const name = checked(c.req.param('name'))
      await secrets.remove(c.var.owner, name)
      await onChanged(name)
      return c.json({ name, removed: true })
    })
}

function checked(name: string): string {
  if (!secretName.test(name)) throw new AppError(zhCN.settings.badSecret)
  return name
}
