import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { readConfig, type ServerConfig } from '#core/config.ts'

/** An empty folder that goes when the running test ends. Call it in a test or in `beforeEach`. */
export function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'kelvarn-test-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

/** The defaults (live mode, no keys yet) whatever the machine's environment says, in a temporary data folder. */
export function testConfig(overrides: Partial<ServerConfig> = {}): ServerConfig {
  const env = { WORKSPACE_MODE: overrides.mode, DATA_DIR: overrides.dataDir ?? temporaryFolder() }
  return { ...readConfig(env), ...overrides }
}
