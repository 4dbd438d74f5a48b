/*
 * Works out two folder paths: one from the user's home, one from this module.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'

export const DEFAULT_CHROME_ROOT = join(homedir(), 'Library/Application Support/Google/Chrome')

/** Holds `browser-cu-host` and `browser-install-helper`. */
export const PROGRAM_FOLDER = join(import.meta.dirname, '../bin')
