import { existsSync, readFileSync } from 'node:fs'
import { parseEnv } from 'node:util'
import { messageOf } from './util/text.ts'

export type Environment = Record<string, string | undefined>

/** The file that `ENV_FILE` names; without one, only a development run reads `.env`. */
export function envFilePath(env: Environment): string | undefined {
  return env.ENV_FILE?.trim() || (env.NODE_ENV === 'development' ? '.env' : undefined)
}

/** The names whose value in the file loses against a different one in the environment. */
function shadowedEnvKeys(fileValues: Environment, env: Environment): string[] {
  return Object.keys(fileValues).filter((name) => env[name] !== undefined && env[name] !== fileValues[name])
}

interface EnvFile {
  /** The file that was loaded. */
  path?: string
  /** Why the one that was asked for wasn't. The server would start without its settings, in another data folder. */
  failure?: string
}

/** Fills the unset variables from the env file. */
export function loadSelectedEnvFile(env: Environment = process.env): EnvFile {
  const path = envFilePath(env)
  if (!path) {
    if (existsSync('.env')) console.warn('[Kelvarn] .env is not read. To use it, start with ENV_FILE=.env.')
    return {}
  }
  if (!existsSync(path)) {
    return env.ENV_FILE?.trim() ? { failure: `ENV_FILE points at ${path}, which does not exist.` } : {}
  }
  let values: Environment
  try {
    // Some editors begin a file with a byte order mark, which would become part of the first name.
    values = parseEnv(readFileSync(path, 'utf8').replace(/^\uFEFF/, ''))
  } catch (error) {
    return { failure: `Cannot read ${path}: ${messageOf(error)}` }
  }

  const shadowed = shadowedEnvKeys(values, env)
  for (const [name, value] of Object.entries(values)) env[name] ??= value
  if (shadowed.length > 0) {
    const advice = shadowed.length === 1 ? "Unset it to use the file's value." : "Unset them to use the file's values."
    console.warn(`[Kelvarn] Using ${shadowed.join(', ')} from the environment instead of ${path}. ${advice}`)
  }
  return { path }
}
