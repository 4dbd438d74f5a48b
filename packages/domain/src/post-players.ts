/** The two ways in which a card plays its video: the site's own player in a frame, or the file itself. */
import { PRODUCT_SITE, SITES } from './sites.ts'

/** All that the window's pages may frame. */
export const POST_FRAME_ORIGINS = [
  `https://${SITES.bilibili.player}`,
  `https://${SITES.douyin.player}`,
  `https://${SITES.youtube.player}`,
  `https://${SITES.vimeo.player}`,
] as const

const [BILIBILI, DOUYIN, YOUTUBE, VIMEO] = POST_FRAME_ORIGINS

/** Where the window's pages may play files from, written as sources of a content security policy. */
export const POST_MEDIA_ORIGINS = [`https://${SITES.x.videos}`, `https://*.${SITES.xiaohongshu.cdn}`] as const

/** YouTube's player wants to know who frames it, and the window's private scheme sends no Referer. */
export const POST_FRAME_REFERER = { urls: [`${YOUTUBE}/embed/*`], referer: PRODUCT_SITE }

// An id goes in as it is: callers have matched it against their pattern.

export function bilibiliPlayer(bvid: string): string {
  return `${BILIBILI}/player.html?bvid=${bvid}&autoplay=1&muted=0&danmaku=0&poster=1`
}

export function douyinPlayer(id: string): string {
  return `${DOUYIN}/player/video?vid=${id}&autoplay=0`
}

export function youtubePlayer(id: string): string {
  return `${YOUTUBE}/embed/${id}?autoplay=1`
}

export function vimeoPlayer(id: string): string {
  return `${VIMEO}/video/${id}?autoplay=1`
}

/** Whether the window's pages may play this file. Throws for what is no absolute URL. */
export function directPostVideo(url: string): boolean {
  const { protocol, origin, hostname, port } = new URL(url)
  if (protocol !== 'https:') return false
  return POST_MEDIA_ORIGINS.some((allowed) => {
    const [, below] = allowed.split('*')
    return below ? hostname.endsWith(below) && !port : origin === allowed
  })
}

const DOUYIN_PLAY_PATH = '/aweme/v1/play/'

/** Douyin's play address with the video's id alone, which outlasts its other members. Nothing for any other address. */
export function douyinPlayAddress({ hostname, pathname, searchParams }: URL): string | undefined {
  const id = searchParams.get('video_id') ?? ''
  if (hostname !== SITES.douyin.www || pathname !== DOUYIN_PLAY_PATH || !/^\w+$/.test(id)) return undefined
  return `https://${hostname}${pathname}?video_id=${id}`
}
