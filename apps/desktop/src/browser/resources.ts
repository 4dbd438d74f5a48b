import { existsSync } from 'node:fs'
import { join } from 'node:path'

/** The file or folder of that name among a packaged app's resources, where there is one; else `inCheckout`. */
export function resource(name: string, inCheckout: string): string {
  const resources: unknown = Reflect.get(process, 'resourcesPath')
  return typeof resources === 'string' && existsSync(join(resources, name)) ? join(resources, name) : inCheckout
}
