import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { keyFiles } from '#core/access/local-keys.ts'
import { isLoopbackHost, type ServerConfig } from '#core/config.ts'
import type { Environment } from '#core/env-file.ts'
import { readOrCreate } from '#core/util/private-file.ts'

/**
 * The user's own computer is offered only on macOS, and only while no other machine can reach the server.
 * Elsewhere the docker provider takes its place, and that one is off unless asked for.
 */
export function computerConfig(
  config: ServerConfig,
  platform: NodeJS.Platform = process.platform,
  env: Environment = process.env,
): ServerConfig {
  if (config.computerProvider !== 'host' || (platform === 'darwin' && isLoopbackHost(config.host))) return config
  const reason =
    platform === 'darwin'
      ? `HOST=${config.host} is not loopback, so the host computer is off`
      : `No host computer for ${platform}`
  console.warn(`[Kelvarn] ${reason}; using COMPUTER_PROVIDER=docker.`)
  return { ...config, computerProvider: 'docker', computerEnabled: env.COMPUTER_ENABLED === 'true' }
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
