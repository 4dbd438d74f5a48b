/** What the two providers that aren't the user's own computer have in common. */
import { posix } from 'node:path'
import type { ServerConfig } from '#core/config.ts'
import { AppError } from '#core/errors.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type CommandResult, commandResult } from './backend.ts'

export const WORKSPACE = '/workspace'

/** The normalised path. Fails with 422 unless it lies in the workspace. */
export function workspacePath(path: string): string {
  const normalised = posix.normalize(path)
  const isPlain = !path.includes('\0') && path.length <= 2048 && !path.split('/').includes('..')
  if (isPlain && path.startsWith(WORKSPACE) && `${normalised}/`.startsWith(`${WORKSPACE}/`)) return normalised
  throw new AppError(zhCN.computerErrors.badWorkspacePath, 422)
}

/** The names of an owner's resources at the provider. Existing workspaces are found by them: they must never change. */
export function computerIdentity(config: Pick<ServerConfig, 'computerDeploymentId' | 'publicUrl'>, owner: string) {
  const deployment = sha256Hex(config.computerDeploymentId ?? config.publicUrl).slice(0, 16)
  const ownerHash = sha256Hex(owner).slice(0, 24)
  const prefix = `kelvarn-${deployment}-${ownerHash}`
  return {
    container: `${prefix}-computer`,
    volume: `${prefix}-workspace`,
    labels: {
      'dev.kelvarn.managed': 'computer-v1',
      'dev.kelvarn.deployment': deployment,
      'dev.kelvarn.owner': ownerHash,
    },
  }
}

const computerOutputLimit = 131_072
/** Room for the largest PDF in base64. */
export const MAX_OUTPUT_BYTES = 15_728_640

/** Collects a command's output. Both streams draw on one budget of bytes. */
export function computerOutput(wanted = computerOutputLimit) {
  const result = commandResult()
  const kept = { stdout: [] as Uint8Array[], stderr: [] as Uint8Array[] }
  let room = Math.min(wanted, MAX_OUTPUT_BYTES)
  const sink = (chunks: Uint8Array[]) => (chunk: Uint8Array) => {
    if (chunk.length > room) result.truncated = true
    if (room > 0) chunks.push(chunk.subarray(0, room))
    room = Math.max(0, room - chunk.length)
  }
  return {
    result,
    stdout: sink(kept.stdout),
    stderr: sink(kept.stderr),
    finish(): CommandResult {
      result.stdout = Buffer.concat(kept.stdout).toString()
      result.stderr = Buffer.concat(kept.stderr).toString()
      return result
    },
  }
}
