import { mkdir, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { replaceFile } from '#core/util/private-file.ts'
import type { DesktopImage } from './tool-host.ts'

/** The folder for pictures, in the user's cache folder. */
export function screenshotFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Caches', 'Orvanel', 'screenshots')
  return join(process.env.XDG_CACHE_HOME || join(homedir(), '.cache'), 'orvanel', 'screenshots')
}

export function extensionOf({ mimeType }: DesktopImage): 'png' | 'jpg' {
  return mimeType === 'image/png' ? 'png' : 'jpg'
}

/** Only this user can read the file, since a screen shows anything. Answers its real path. */
export async function saveScreenshot(folder: string, name: string, { data }: DesktopImage): Promise<string> {
  await mkdir(folder, { recursive: true, mode: 0o700 })
  // The folder's real path, not the file's: a command may have put a link in the file's place by then.
  const path = join(await realpath(folder), name)
  await replaceFile(path, Buffer.from(data, 'base64'))
  return path
}
