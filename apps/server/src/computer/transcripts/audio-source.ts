/** Where the sound of a video post can be downloaded. */
import { douyinPlayAddress } from '@assistant/domain/post-players'
import { isSiteHost, isWithinDomains, SITES } from '@assistant/domain/sites'
import { z } from 'zod'
import { AppError } from '#core/errors.ts'
import { discardBody } from '#core/util/response.ts'
import { decodeMediaResource, mediaResourceIn } from '../social-post/media-links.ts'
import { X_ROOT, xMetadataUrl, xPostPath } from '../social-post/x.ts'

export interface AudioSource {
  /** The addresses of one file. They come from a site's answer, and aren't checked yet. */
  urls: string[]
  referer: string
  /** Whether the addresses are equally good, so that the fastest may be taken. */
  mirrors?: boolean
  /** The further parts of a video that comes in several. */
  more?: AudioSource[]
}

/** The requests of one job. */
export interface Network {
  fetch: typeof fetch
  signal: AbortSignal
}

/** The sites give their files only to browsers. */
export const BROWSER_AGENT =
  'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/130.0.0.0 Safari/537.36'

const API_TIMEOUT_MS = 15_000
const HOST_LABELS = ['www', 'm', 'mobile']

/** `media` is the card's address of the video, or a media link. Fails with words for the user, or the signal's reason. */
export async function findAudio(sourceUrl: string, media: string | undefined, network: Network): Promise<AudioSource> {
  const url = new URL(sourceUrl)
  const { hostname } = url
  if (isSiteHost(hostname, SITES.bilibili, HOST_LABELS)) return bilibiliAudio(url, network)

  const onX = isSiteHost(hostname, SITES.x, HOST_LABELS)
  const source = (onX && (await xAudio(url, network))) || (media && cardAudio(media))
  if (source) return source
  if (isWithinDomains(hostname, SITES.douyin.domains)) throw outdatedCard('抖音')
  if (isWithinDomains(hostname, SITES.xiaohongshu.domains)) throw outdatedCard('小红书')
  throw notPublished(onX ? 'X ' : '这个平台')
}

function notPublished(site: string): AppError {
  return new AppError(`${site}没有公开这条视频的音轨地址，墨萤取不到声音，暂时转不了。可以到原帖里看。`, 422)
}

function outdatedCard(site: string): AppError {
  return new AppError(`这张${site}卡片是旧的，里面没有视频地址。让墨萤重新读一次这条${site}链接，再点转录。`, 422)
}

/** Nothing when the site doesn't answer in this shape, for whatever reason. Fails only with the signal's reason. */
async function askSite<Schema extends z.ZodType>(
  url: string,
  referer: string,
  schema: Schema,
  { fetch, signal }: Network,
): Promise<z.output<Schema> | undefined> {
  try {
    const response = await fetch(url, {
      headers: { 'User-Agent': BROWSER_AGENT, Referer: referer },
      signal: AbortSignal.any([signal, AbortSignal.timeout(API_TIMEOUT_MS)]),
    })
    if (response.ok) return schema.parse(await response.json())
    await discardBody(response)
  } catch {
    signal.throwIfAborted()
  }
  return undefined
}

/** The sites write an empty list as `null`, or leave it out. */
function listOf<Item extends z.ZodType>(item: Item) {
  return z
    .array(item)
    .nullish()
    .transform((items) => items ?? [])
}

// Bilibili.

const BILIBILI_ROOT = `https://${SITES.bilibili.www}/`

const partSchema = z.object({ cid: z.number().optional() })
const viewSchema = z.object({ data: partSchema.extend({ pages: listOf(partSchema) }) })
const trackSchema = z.object({ bandwidth: z.number().catch(0), baseUrl: z.string(), backupUrl: listOf(z.string()) })
const playSchema = z.object({
  data: z.object({
    dash: z.object({ audio: listOf(trackSchema) }).nullish(),
    durl: listOf(z.object({ url: z.string(), backup_url: listOf(z.string()) })),
  }),
})

/** The smallest sound track, or else the whole video, which older ones have in parts. */
async function bilibiliAudio({ pathname, searchParams }: URL, network: Network): Promise<AudioSource> {
  const bvid = /\/video\/(BV[A-Za-z\d]+)/.exec(pathname)?.[1]
  if (!bvid) throw notPublished('B站')
  const api = `https://${SITES.bilibili.api}/x`
  const mirrored = (...urls: string[]): AudioSource => ({ urls, referer: BILIBILI_ROOT, mirrors: true })

  const view = await askSite(`${api}/web-interface/view?bvid=${bvid}`, BILIBILI_ROOT, viewSchema, network)
  const part = Math.max(1, Math.floor(Number(searchParams.get('p'))) || 1)
  const cid = view?.data.pages[part - 1]?.cid ?? view?.data.cid
  const playUrl = `${api}/player/playurl?bvid=${bvid}&cid=${cid}&fnval=16`
  const play = cid ? await askSite(playUrl, BILIBILI_ROOT, playSchema, network) : undefined

  const [track] = play?.data.dash?.audio.toSorted((a, b) => a.bandwidth - b.bandwidth) ?? []
  if (track) return mirrored(track.baseUrl, ...track.backupUrl)
  const [first, ...more] = play?.data.durl.map(({ url, backup_url }) => mirrored(url, ...backup_url)) ?? []
  if (!first) throw new AppError('B站没有返回这条视频的音轨，可能需要登录或大会员才能看。', 502)
  return { ...first, more }
}

// X.

const optionalText = z.string().optional()
const variantSchema = z.object({ content_type: optionalText, url: optionalText, bitrate: z.number().catch(0) })
const xVideoSchema = z.object({
  mediaDetails: listOf(z.object({ video_info: z.object({ variants: listOf(variantSchema) }).nullish() })),
  video: z.object({ variants: listOf(z.object({ type: optionalText, src: optionalText })) }).nullish(),
})

/** The two smallest files: the picture doesn't matter. */
async function xAudio({ pathname }: URL, network: Network): Promise<AudioSource | undefined> {
  const id = xPostPath(pathname)?.id
  const post = id && (await askSite(xMetadataUrl(id), X_ROOT, xVideoSchema, network))
  if (!post) return undefined

  const files = post.mediaDetails
    .map(({ video_info }) => video_info?.variants.filter(({ content_type }) => content_type === 'video/mp4'))
    .find((variants) => variants?.length)
  const smallest = files?.toSorted((a, b) => a.bitrate - b.bitrate).flatMap(({ url }) => url || []) ?? []
  if (smallest.length > 0) return { urls: smallest.slice(0, 2), referer: X_ROOT }
  const fallback = post.video?.variants.find(({ type, src }) => type === 'video/mp4' && src)?.src
  return fallback ? { urls: [fallback], referer: X_ROOT } : undefined
}

// The card's own address, which any page may have put there.

const AUDIO_DOMAINS = [SITES.x.cdn, ...SITES.weibo.cdns, SITES.xiaohongshu.cdn, SITES.douyin.videoCdn]

const linkedSchema = z.object({ url: z.string(), referer: z.string().catch('') })

function cardAudio(media: string): AudioSource | undefined {
  const resource = mediaResourceIn(media)
  const given = resource ? linkedSchema.safeParse(decodeMediaResource(resource)).data : { url: media, referer: '' }
  const url = given && URL.parse(given.url)
  if (!given || url?.protocol !== 'https:' || url.username || url.password) return undefined

  const playAddress = douyinPlayAddress(url)
  if (playAddress) return { urls: [playAddress], referer: `https://${SITES.douyin.www}/` }
  if (url.port || !isWithinDomains(url.hostname, AUDIO_DOMAINS)) return undefined
  const { cdn, www } = SITES.xiaohongshu
  const siteRoot = isWithinDomains(url.hostname, [cdn]) ? `https://${www}/` : X_ROOT
  const post = URL.parse(given.referer)
  return { urls: [url.href], referer: post ? `${post.origin}/` : siteRoot }
}
