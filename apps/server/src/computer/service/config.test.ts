/*
 * Checks which computer provider a server settles on, and when its data folder is given a
 * deployment id. Platform and environment are passed in as arguments, so the machine that runs the
 * tests doesn't sway the provider cases.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { signingKey } from '#core/access/local-keys.ts'
import { temporaryFolder, testConfig } from '../../../test/config.ts'
import { computerConfig, resolveComputerDeployment } from './config.ts'

// Only the first row keeps the enabled flag of the test config; the docker rows take theirs from
// COMPUTER_ENABLED, and without it they are off.
test.each([
  ['darwin', 'localhost', {}, 'host', true, []],
  ['darwin', '0.0.0.0', {}, 'docker', false, ['HOST=0.0.0.0 is not loopback, so the host computer is off']],
  ['linux', '127.0.0.1', {}, 'docker', false, ['No host computer for linux']],
  ['win32', '127.0.0.1', { COMPUTER_ENABLED: 'true' }, 'docker', true, ['No host computer for win32']],
] as const)(
  'on %s at %s with %j the computer is %s',
  (platform, host, env, computerProvider, computerEnabled, reasons) => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
    onTestFinished(() => warn.mockRestore())

    expect(computerConfig(testConfig({ host }), platform, env)).toMatchObject({ computerProvider, computerEnabled })
    expect(warn.mock.calls.flat()).toEqual(reasons.map((why) => `[Kelvarn] ${why}; using COMPUTER_PROVIDER=docker.`))
  },
)

/**
 * Resolving returns nothing and sets the id in place, so it is read back from the same object.
 */
async function deploymentId(dataDir: string, computerDeploymentId?: string) {
  const config = { dataDir, computerDeploymentId }
  await resolveComputerDeployment(config)
  return config.computerDeploymentId
}

test('a new data folder gets a deployment id and keeps it, unless one is configured', async () => {
  const dataDir = temporaryFolder()
  const id = await deploymentId(dataDir)
  // Now the folder has both key and id, so the next call must reuse the saved id, not leave it
  // unset.
  await signingKey(dataDir)

  expect(id).toMatch(/^[0-9a-f]{32}$/)
  expect(await deploymentId(dataDir)).toBe(id)
  expect(await deploymentId(dataDir, 'mine')).toBe('mine')
})

test('a folder that was in use without an id gets none', async () => {
  const dataDir = temporaryFolder()
  await signingKey(dataDir)
  expect(await deploymentId(dataDir)).toBeUndefined()
})
