/*
 * Checks which env file a set of variables selects, and how its values are merged into them, on
 * plain objects that stand in for `process.env`.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../test/config.ts'
import { envFilePath, loadSelectedEnvFile } from './env-file.ts'

afterEach(() => void vi.restoreAllMocks())

test.each([
  [{}, undefined],
  [{ NODE_ENV: 'development', ENV_FILE: ' ' }, '.env'],
  [{ NODE_ENV: 'development', ENV_FILE: ' mine.env ' }, 'mine.env'],
])('%j selects %s', (env, path) => {
  expect(envFilePath(env)).toBe(path)
})

test('the file fills only unset variables, and a warning names those it lost', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const path = join(temporaryFolder(), 'keys.env')
  // The leading byte order mark must not become part of the name `MODEL`. `PORT` differs from the
  // environment and is warned about; `HOST` is equal and goes unmentioned.
  writeFileSync(path, '\uFEFFMODEL="openai/gpt-5"\n# comment\nPORT=1\nHOST=same\n')
  const env = { ENV_FILE: path, PORT: '2', HOST: 'same' }

  expect(loadSelectedEnvFile(env)).toEqual({ path })

  expect(env).toMatchObject({ PORT: '2', MODEL: 'openai/gpt-5' })
  expect(warn.mock.calls).toEqual([
    [`[Kelvarn] Using PORT from the environment instead of ${path}. Unset it to use the file's value.`],
  ])
})
