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

/** Fills the unset variables from the env file and returns its path. Whatever goes wrong is only a warning. */
export function loadSelectedEnvFile(env: Environment = process.env): string | undefined {
  const path = envFilePath(env)
  if (!path) return undefined
  if (!existsSync(path)) {
    if (env.ENV_FILE?.trim()) {
      console.warn(`[Kelvarn] ENV_FILE points at ${path}, which does not exist; continuing without it.`)
    }
    return undefined
  }
  const values = readValues(path)
  if (!values) return undefined

  const shadowed = shadowedEnvKeys(values, env)
  for (const [name, value] of Object.entries(values)) env[name] ??= value
  if (shadowed.length > 0) {
    const advice = shadowed.length === 1 ? "Unset it to use the file's value." : "Unset them to use the file's values."
    console.warn(`[Kelvarn] Using ${shadowed.join(', ')} from the environment instead of ${path}. ${advice}`)
  }
  return path
}

function readValues(path: string): Environment | undefined {
  try {
    // Some editors begin a file with a byte order mark, which would become part of the first name.
    return parseEnv(readFileSync(path, 'utf8').replace(/^\uFEFF/, ''))
  } catch (error) {
    console.warn(`[Kelvarn] Cannot read ${path} (${messageOf(error)}); continuing without it.`)
    return undefined
  }
}
