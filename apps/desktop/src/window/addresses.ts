/** Which addresses are the shell's own. Only those may use the bridge or be shown in the window. */

export const SCHEME = 'orvanel'
export const APP_HOST = 'app'
export const APP_ORIGIN = `${SCHEME}://${APP_HOST}`
export const DEVELOPMENT_ORIGIN = 'http://localhost:8081'

export type IsOwnPage = (url: string | undefined) => boolean

export function ownPages({ development }: { development: boolean }): IsOwnPage {
  const origins = development ? [APP_ORIGIN, DEVELOPMENT_ORIGIN] : [APP_ORIGIN]
  return (url = '') => origins.some((origin) => url === origin || url.startsWith(`${origin}/`))
}

export function isWebUrl(value: unknown): value is string {
  return typeof value === 'string' && /^https?:\/\//i.test(value)
}
