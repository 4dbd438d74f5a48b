/** A post's counts as numbers, from the texts that its page shows: "1,024", "3.5K", "1.2万". */
import type { SocialPost } from './browser-website.ts'

export interface PostStats {
  likes?: number
  comments?: number
  shares?: number
  collects?: number
  coins?: number
  bookmarks?: number
  views?: number
  viewsText?: string
  danmakuText?: string
}

/** `description` is the page's: only there does Bilibili give the exact number of views. */
export function postStats({ platform, stats }: SocialPost, description = ''): PostStats {
  const exact = summaryCounts(stats.summary)
  const bilibiliViews = platform === 'B站' ? /视频播放量\s*([\d,]+)/.exec(description)?.[1] : undefined
  return {
    likes: exact.likes ?? count(stats.likes),
    comments: exact.comments ?? count(stats.comments),
    shares: exact.shares ?? count(stats.shares),
    collects: count(stats.collects),
    coins: count(stats.coins),
    bookmarks: exact.bookmarks,
    views: exact.views ?? count(platform === 'X' ? stats.viewsText : bilibiliViews),
    viewsText: COUNT.exec(stats.viewsText ?? '')?.[0].trim(),
    danmakuText: stats.danmakuText?.trim() || undefined,
  }
}

const COUNT = /([\d,.]+)\s*([千万亿]|[kmbw](?![a-z]))?/i
const FACTORS: Record<string, number> = { k: 1e3, 千: 1e3, w: 1e4, 万: 1e4, m: 1e6, 亿: 1e8, b: 1e9 }

function count(shown = ''): number | undefined {
  const found = COUNT.exec(shown.trim())
  if (found?.index !== 0) return undefined
  const [, digits = '', suffix = ''] = found
  const value = Math.round(Number(digits.replaceAll(',', '')) * (FACTORS[suffix.toLowerCase()] ?? 1))
  return /\d/.test(digits) && Number.isFinite(value) ? value : undefined
}

const SUMMARY_KEYWORDS = {
  comments: 'repl|回复',
  shares: 'repost|转帖',
  likes: 'like|点赞|喜欢',
  bookmarks: 'bookmark|书签',
  views: 'view|观看',
}

/** The label of X's action bar has the counts unrounded: "12 replies, 3 reposts" or "12 条回复、3 次转帖". */
function summaryCounts(summary = ''): Partial<Record<keyof typeof SUMMARY_KEYWORDS, number>> {
  return Object.fromEntries(
    Object.entries(SUMMARY_KEYWORDS).map(([stat, keywords]) => {
      const mention = new RegExp(`(?<![\\d,]),*(\\d[\\d,]*)\\s*(?:[条次个位]\\s*)?(?:${keywords})`, 'gi')
      return [stat, count([...summary.matchAll(mention)].at(-1)?.[1])]
    }),
  )
}
