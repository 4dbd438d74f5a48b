import { access, constants, stat } from 'node:fs/promises'
import { delimiter, isAbsolute, join } from 'node:path'
import type { Environment } from '#core/env-file.ts'
import { type ChildEnvironment, childEnvironment } from './environment.ts'

interface NodeInstallation {
  node: string
  npm: string
  npx: string
  env: ChildEnvironment
}

/**
 * The programs that MCP servers and skill packages need, as the user has installed them: nothing is downloaded.
 * One that isn't found is answered by its bare name, so that starting it fails and names it.
 */
export class ExtensionRuntime {
  readonly #server: Environment

  constructor(server: Environment = process.env) {
    this.#server = server
  }

  async node(signal?: AbortSignal): Promise<NodeInstallation> {
    const env = childEnvironment(this.#server)
    const [node, npm, npx] = await Promise.all([locate('node', env), locate('npm', env), locate('npx', env)])
    signal?.throwIfAborted()
    return { node, npm, npx, env }
  }

  async bun(signal?: AbortSignal): Promise<string> {
    const bun = await locate('bun', childEnvironment(this.#server))
    signal?.throwIfAborted()
    return bun
  }
}

async function locate(name: string, { PATH }: ChildEnvironment): Promise<string> {
  for (const folder of PATH.split(delimiter).filter(isAbsolute)) {
    const path = join(folder, process.platform === 'win32' ? `${name}.exe` : name)
    if (await isProgram(path)) return path
  }
  return name
}

async function isProgram(path: string): Promise<boolean> {
  try {
    await access(path, constants.X_OK)
    return (await stat(path)).isFile()
  } catch {
    return false
  }
}
