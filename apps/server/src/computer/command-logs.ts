import { join } from 'node:path'

/** Where background commands write their output, each to a file of its own. */
export function commandLogFolder(dataDir: string): string {
  return join(dataDir, 'command-runs')
}

/** The path in the run's row is that of the day it began. The data folder may have moved since. */
export function commandLog(dataDir: string, runId: string): string {
  return join(commandLogFolder(dataDir), `${runId}.log`)
}
