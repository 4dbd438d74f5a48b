/** macOS repeats a denial until the application restarts, so the page restarts it, and lands where it was. */
import { APP_ORIGIN } from '../window/addresses.ts'

const PREFIX = `${APP_ORIGIN}/permissions/`

export function isPermissionLink(argument: string): boolean {
  return argument === `${PREFIX}computer` || argument === `${PREFIX}files`
}

/** The arguments of the next process: this one's, with the link to that page in place of any other. */
export function relaunchArguments(page: unknown, args: readonly string[]): string[] {
  if (typeof page !== 'string' || !isPermissionLink(PREFIX + page)) throw new Error('无效的权限页')
  return [...args.filter((argument) => !argument.startsWith(PREFIX)), PREFIX + page]
}
