import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { keyFiles } from '#core/access/local-keys.ts'
import { isLoopbackHost, type ServerConfig } from '#core/config.ts'
import type { Environment } from '#core/env-file.ts'
import { readOrCreate } from '#core/util/private-file.ts'

/**
 * The user's own computer is offered only on macOS, and only while nobody else can sign in or reach the server.
 * Elsewhere the docker provider takes its place, and that one is off unless asked for.
 */
export function computerConfig(
  config: ServerConfig,
  platform: NodeJS.Platform = process.platform,
  env: Environment = process.env,
): ServerConfig {
  if (config.computerProvider !== 'host') return config
  const reason = whyNoHostComputer(config, platform)
  if (!reason) return config
  console.warn(`[Kelvarn] ${reason}; using COMPUTER_PROVIDER=docker.`)
  return { ...config, computerProvider: 'docker', computerEnabled: env.COMPUTER_ENABLED === 'true' }
}

function whyNoHostComputer({ mode, host }: ServerConfig, platform: NodeJS.Platform): string | undefined {
  if (platform !== 'darwin') return `No host computer for ${platform}`
  if (mode === 'sample') return 'Anybody may sign in to a sample workspace, so the host computer is off'
  return isLoopbackHost(host) ? undefined : `HOST=${host} is not loopback, so the host computer is off`
}

/**
 * Sets, in place, the id by which this data folder's containers and volumes are named. Must run before `createAuth`:
 * a folder with a signing key but no id is taken for an older one, whose resources are named by the public URL and
 * would be lost under a new id.
 */
export async function resolveComputerDeployment(
  config: Pick<ServerConfig, 'dataDir' | 'computerDeploymentId'>,
): Promise<void> {
  if (config.computerDeploymentId) return
  await mkdir(config.dataDir, { recursive: true, mode: 0o700 })
  const path = join(config.dataDir, 'computer-deployment-id')
  if (existsSync(join(config.dataDir, keyFiles.signing)) && !existsSync(path)) return
  config.computerDeploymentId = await readOrCreate(path, () => randomBytes(16).toString('hex'))
}
