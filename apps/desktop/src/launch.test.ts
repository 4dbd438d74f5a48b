/*
 * Checks what readLaunch makes of the manifest, the command line, the environment and whether the
 * application is packaged. Each case goes through `launch`, which puts a manifest into a temporary
 * folder and passes everything else as plain arguments, so the real process is not altered. A
 * table covers single settings, and a separate test covers the self-test's data folder, which is
 * created on disk.
 */
import { readdirSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { defaultDataDir } from '@assistant/server/core/config'
import type { Environment } from '@assistant/server/core/env-file'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../server/test/config.ts'
import { readLaunch } from './launch.ts'

interface Start {
  packaged?: boolean
  manifest?: object
  argv?: string[]
  env?: Environment
}

/**
 * The default `env` counts only when a case gives none. A case with `env: {}` or just a flag
 * therefore has no DATA_DIR at all.
 */
function launch({ packaged = false, manifest = {}, argv = [], env = { DATA_DIR: '/data' } }: Start) {
  const folder = temporaryFolder()
  writeFileSync(join(folder, 'package.json'), JSON.stringify(manifest))
  const app = { isPackaged: packaged, getAppPath: () => folder, getVersion: () => '9.9.9' }
  return readLaunch({ app, resourcesPath: '/resources' }, { web: '/web', productHost: '/host' }, { argv, env })
}

/**
 * Names a data folder as well, so these cases don't make readLaunch create one.
 */
const smoke = (scenario: string) => ({
  argv: ['--smoke'],
  env: { DATA_DIR: '/data', ORVANEL_SMOKE_SCENARIO: scenario },
})

// Only the listed keys are compared. Folder names are trimmed before use: `' here '` is resolved
// as `here`, and two blanks count as unset. The manifest's `beta` lies beside the default folder,
// not in it. A deep link must match a known page whole, so one more segment, `/x`, leads back to
// the start page.
test.for<[string, Start, object]>([
  ['a checkout', {}, { scenario: undefined, webRoot: '/web', productHostRoot: '/host', appUrl: 'orvanel://app/' }],
  [
    'a packaged application ignores the development flag',
    { packaged: true, env: { ORVANEL_DEV: '1' } },
    {
      development: false,
      version: '9.9.9',
      webRoot: '/resources/web',
      productHostRoot: '/resources/cu-runtime',
      speechServer: '/resources/voice/llama-server',
    },
  ],
  ['a blank data folder', { env: { DATA_DIR: '  ' } }, { dataDir: defaultDataDir(process.platform, {}) }],
  ['a data folder at home', { env: { DATA_DIR: '~/kelvarn' } }, { dataDir: join(homedir(), 'kelvarn') }],
  ['a relative data folder', { env: { DATA_DIR: ' here ' } }, { dataDir: resolve('here') }],
  [
    "the manifest's data folder",
    { manifest: { orvanelDataFolder: 'beta' }, env: {} },
    { dataDir: join(defaultDataDir(process.platform, {}), '../beta') },
  ],
  ['a local build', { manifest: { orvanelBuildChannel: 'local' } }, { chromeRoot: '/data/chrome-profile' }],
  ['a scenario', smoke('expiry'), { scenario: 'expiry', chromeRoot: '/data/chrome-profile' }],
  ['a scenario without the flag', { ...smoke('backend-fail'), argv: [] }, { scenario: undefined }],
  ['a packaged application breaks nothing', { ...smoke('backend-fail'), packaged: true }, { scenario: 'main' }],
  ['but tests computer use', { ...smoke('cu'), packaged: true }, { scenario: 'cu' }],
  [
    'a deep link in development',
    { argv: ['orvanel://app/permissions/files'], env: { ORVANEL_DEV: '1' } },
    { firstUrl: 'http://localhost:8081/permissions/files' },
  ],
  ['any other link', { argv: ['orvanel://app/permissions/files/x'] }, { firstUrl: 'orvanel://app/' }],
])('%s', ([, start, expected]) => {
  expect(launch(start)).toMatchObject(expected)
})

test("the self-test gets neither the user's folder nor the user's database unasked", () => {
  // Kept in a variable because readLaunch removes DATABASE_URL from the very object that it is
  // given, which the last check looks at.
  const env = { XDG_DATA_HOME: temporaryFolder(), DATABASE_URL: 'postgres://localhost/mine' }
  const { dataDir } = launch({ argv: ['--smoke'], env })
  // readLaunch made this folder, not temporaryFolder, so the test has to remove it.
  onTestFinished(() => rmSync(dataDir, { recursive: true }))

  expect(dataDir).not.toContain(env.XDG_DATA_HOME)
  // Reading it also proves that the folder exists, since readdirSync throws for a missing one.
  expect(readdirSync(dataDir)).toEqual([])
  expect(env).not.toHaveProperty('DATABASE_URL')
})
