import { expect, test } from 'vitest'
import { isSecretField, isSecretVariable } from './secret-names.ts'

test.each(['JIRA_PROJECT_KEY', 'COOKIE_FILE', '--sort-key', 'HOTKEY', 'passwordPolicy', 'TOKEN_TYPE'])(
  '%s is the name of no secret',
  (name) => {
    expect([isSecretField(name), isSecretVariable(name)]).toEqual([false, false])
  },
)

test('a field is secret by its words', () => {
  const secret = [
    'apiKey',
    'x-api-key',
    'accessToken',
    'client_secret',
    'Set-Cookie',
    'passwordHint',
    'APIKey',
    'token_',
    'PRIMARY_KEY',
    'SCREENSHOT_KEY',
  ]
  expect([...secret, 'keyName', 'tokenCount', 'signatureAlgorithm', 'monkey', ''].filter(isSecretField)).toEqual(secret)
})
