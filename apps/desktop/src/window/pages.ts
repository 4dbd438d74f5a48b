/** Makes `orvanel://app/` answer: the pages, the error pages in front of them, and what embedded players need. */
import { messageOf } from '@assistant/server/core/util/text'
import type { Framework } from '../framework.ts'
import type { ShellLog } from '../log.ts'
import { SCHEME } from './addresses.ts'
import { errorPageWrapper } from './error-page.ts'
import { createProtocolHandler, type PlayerOrigins } from './protocol.ts'

/** To be called before the framework is ready, which refuses it later. */
export function registerScheme({ protocol }: Pick<Framework, 'protocol'>): void {
  const privileges = { standard: true, secure: true, supportFetchAPI: true, stream: true }
  protocol.registerSchemesAsPrivileged([{ scheme: SCHEME, privileges }])
}

export async function servePages(
  framework: Pick<Framework, 'app' | 'protocol' | 'session'>,
  { webRoot, backend, shellLog }: { webRoot: string; backend: Promise<unknown>; shellLog: ShellLog },
): Promise<void> {
  const { app, protocol } = framework
  const players = await admitPlayers(framework).catch((error) => {
    shellLog.log(`读不到帖子卡播放器来源表:${messageOf(error)}`)
    return {}
  })

  function restart() {
    shellLog.log('用户在错误页点了重启')
    app.relaunch()
    app.quit()
  }

  const pages = createProtocolHandler({ webRoot, ...players })
  protocol.handle(SCHEME, errorPageWrapper(pages, { backend, logPath: shellLog.path, restart }))
}

async function admitPlayers({ session }: Pick<Framework, 'session'>): Promise<PlayerOrigins> {
  const { POST_FRAME_ORIGINS, POST_FRAME_REFERER, POST_MEDIA_ORIGINS } = await import('@assistant/domain/post-players')
  // A page on a private scheme sends no referrer, and some players refuse to play without one.
  session.defaultSession.webRequest.onBeforeSendHeaders({ urls: [...POST_FRAME_REFERER.urls] }, (request, send) =>
    send({ requestHeaders: { ...request.requestHeaders, Referer: POST_FRAME_REFERER.referer } }),
  )
  return { frames: POST_FRAME_ORIGINS, media: POST_MEDIA_ORIGINS }
}
