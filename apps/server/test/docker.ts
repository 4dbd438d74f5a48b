/** A real Docker engine that holds the computer's image, as `.ci/with-docker` brings one up. */
import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { onTestFinished } from 'vitest'
import { computerIdentity } from '#computer/service/remote.ts'
import { DEFAULT_OWNER } from '#core/identity.ts'

const image = process.env.TEST_COMPUTER_IMAGE ?? ''

/** For `test.skipIf`. No engine is used unasked. */
export function lacksEngine(): boolean {
  if (!image) process.stderr.write('Skipping the tests that need a Docker engine: see .ci/with-docker\n')
  return !image
}

export const docker = (...args: string[]) => execFileSync('docker', args, { encoding: 'utf8', stdio: 'pipe' }).trim()

/** The default owner's container and volume go when the test ends. */
export function newDeployment() {
  const config = { computerImage: image, computerDeploymentId: randomUUID(), publicUrl: '' }
  const identity = computerIdentity(config, DEFAULT_OWNER)
  onTestFinished(() => {
    docker('rm', '--force', identity.container)
    docker('volume', 'rm', '--force', identity.volume)
  })
  return { config, ...identity }
}
