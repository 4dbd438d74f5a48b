/** Videos of Bilibili, whose pages carry their data as JSON in a script. */
import type { PostCard } from '@assistant/domain/post-card'
import { bilibiliPlayer } from '@assistant/domain/post-players'
import { overHttps, SITES } from '@assistant/domain/sites'
import { z } from 'zod'
import { AppError } from '#core/errors.ts'
import { parseJson } from '#core/util/json.ts'
import { readSource } from './source.ts'

const count = z.number().optional()

/**
 * A missing description, duration or page list falls back to an empty value, and any count may be
 * absent. Without an id, title, cover, date or owner the whole parse fails.
 */
const stateSchema = z.object({
  videoData: z.object({
    bvid: z.string(),
    title: z.string(),
    desc: z.string().catch(''),
    pic: z.string().transform(overHttps),
    /** In seconds, like the durations. */
    pubdate: z.number(),
    duration: z.number().catch(0),
    pages: z.array(z.object({ duration: count })).catch([]),
    owner: z.object({ name: z.string(), face: z.string().transform(overHttps) }),
    stat: z.object({
      like: count,
      reply: count,
      share: count,
      favorite: count,
      coin: count,
      view: count,
      danmaku: count,
    }),
  }),
})

export async function readBilibiliVideo(bvid: string, mediaFetch: typeof fetch): Promise<PostCard> {
  const url = `https://${SITES.bilibili.www}/video/${bvid}`
  const page = await readSource(`${url}/`, mediaFetch)
  // Takes what stands between the assignment and the function that follows it in the same script.
  // A page without the assignment gives `undefined`, which goes on as an empty string.
  const state = page.split('window.__INITIAL_STATE__=', 2)[1]?.split(';(function', 1)[0]
  const video = stateSchema.safeParse(parseJson(state ?? '')).data?.videoData
  // One check covers a page without data, data of another shape, and a page about a different
  // video.
  if (video?.bvid !== bvid) throw new AppError('B站没有返回这个视频的信息', 502)

  const { owner, stat } = video
  // The first part's length wins; the video's own is used when there are no parts or the first has
  // no length.
  const seconds = video.pages[0]?.duration ?? video.duration
  return {
    kind: 'post',
    platform: 'B站',
    url,
    author: { name: owner.name, avatar: owner.face, verified: false },
    title: video.title,
    text: video.desc === '-' ? '' : video.desc,
    publishedAt: new Date(video.pubdate * 1000).toISOString(),
    images: [],
    video: { kind: 'embed', url: bilibiliPlayer(bvid), poster: video.pic, durationMs: seconds * 1000 },
    stats: {
      likes: stat.like,
      comments: stat.reply,
      shares: stat.share,
      collects: stat.favorite,
      coins: stat.coin,
      views: stat.view,
      danmakuText: stat.danmaku === undefined ? undefined : shortCount(stat.danmaku),
    },
    readAt: new Date().toISOString(),
    sources: [url],
  }
}

/** A count as the site writes it: "1.2万". */
function shortCount(value: number): string {
  // `Number` drops a trailing zero: 12,000 becomes "1.2万", but 20,000 becomes "2万" and not "2.0万".
  // Below 10,000 the count is written out in full.
  const inUnitsOf = (unit: number) => Number((value / unit).toFixed(1))
  if (value >= 1e8) return `${inUnitsOf(1e8)}亿`
  return value >= 1e4 ? `${inUnitsOf(1e4)}万` : String(value)
}
