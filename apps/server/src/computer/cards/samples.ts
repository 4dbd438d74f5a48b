/** Made-up records in the shape of real ones, with which the pages preview their cards. Their pictures don't exist. */
import type { BrowserPageMetadata } from '@assistant/domain/browser-website'
import type { PostCard } from '@assistant/domain/post-card'
import { bilibiliPlayer, douyinPlayer } from '@assistant/domain/post-players'
import { z } from 'zod'

/**
 * One fixed instant for the web page and all three posts, so that the previews show the same time
 * whatever the server's clock says.
 */
const readAt = '2026-03-02T08:00:00.000Z'

const BLOG = 'https://developer.browser.example'
/**
 * The spaces next to the bars are no-break ones, written as escapes because in the source they
 * would look like plain spaces. Code that looks for a bar between two plain spaces doesn't find
 * one in this title.
 */
const ARTICLE_TITLE = '用视图过渡让页面切换更顺滑 \u00a0|\u00a0 Blog \u00a0|\u00a0 浏览器开发者'
const ARTICLE_SUMMARY = '几行 CSS 就能在两个页面之间加上动画，本文介绍做法和常见的问题。'

/**
 * Title and summary each stand here twice, as the page's own and as its `og:` entry, so a reader
 * meets the same text in both places. Values in `meta` are strings, the picture's size included,
 * and each entry of `jsonLd` is still unparsed JSON. Importers share this one object, so whoever
 * wants to change it has to copy it first.
 */
export const webCardBrowserSample: BrowserPageMetadata = {
  url: `${BLOG}/blog/view-transitions?hl=zh-cn`,
  title: ARTICLE_TITLE,
  hasArticle: true,
  meta: {
    description: ARTICLE_SUMMARY,
    'og:description': ARTICLE_SUMMARY,
    'og:image': `${BLOG}/static/blog/view-transitions/hero.png`,
    'og:image:height': '675',
    'og:image:width': '1200',
    'og:locale': 'zh_CN',
    'og:site_name': '浏览器开发者',
    'og:title': ARTICLE_TITLE,
    'og:type': 'website',
    'og:url': `${BLOG}/blog/view-transitions?hl=zh-cn`,
  },
  jsonLd: [
    JSON.stringify({
      '@context': 'https://schema.org',
      '@type': 'BreadcrumbList',
      itemListElement: [
        { '@type': 'ListItem', position: 1, name: 'Blog', item: `${BLOG}/blog` },
        { '@type': 'ListItem', position: 2, name: '用视图过渡让页面切换更顺滑', item: `${BLOG}/blog/view-transitions` },
      ],
    }),
  ],
  readAt,
}

/**
 * Goes into the post's address as well as the player's, so that both name the same video.
 */
const DOUYIN_ID = '7000000000000000001'
const DOUYIN_POST = `https://www.douyin.com/video/${DOUYIN_ID}`
/**
 * `padEnd` counts the six letters already there, so forty zeros follow them and the token has 46
 * characters.
 */
const NOTE = `https://www.xiaohongshu.com/explore/650000000000000000000001?xsec_token=${'sample'.padEnd(46, '0')}&xsec_source=pc_feed`
const BVID = 'BV1sample001'
const BILIBILI_POST = `https://www.bilibili.com/video/${BVID}`

/**
 * These names are also the keys of `POSTS`, by its type: a name added here without a record there
 * fails the type check.
 */
export const sampleSourceSchema = z.enum(['douyin', 'xiaohongshu', 'bilibili'])

/**
 * The records differ in what they leave out: Douyin has no title, Xiaohongshu has pictures but no
 * video, and Bilibili has no count of comments but has views as text. Durations are in
 * milliseconds: 86_000 is 1:26, and 612_000 is 10:12.
 */
const POSTS: Record<z.output<typeof sampleSourceSchema>, PostCard> = {
  douyin: {
    kind: 'post',
    platform: '抖音',
    url: DOUYIN_POST,
    author: { name: '山野厨房', avatar: 'https://p3.douyinpic.com/aweme/100x100/sample-avatar.jpeg', verified: true },
    text: '春天的第一锅腌笃鲜 #家常菜 #春笋',
    publishedAt: '2026-03-01 18:30',
    images: [],
    video: {
      kind: 'embed',
      url: douyinPlayer(DOUYIN_ID),
      poster: 'https://p3-sign.douyinpic.com/sample-cover.jpeg?x-expires=2000000000&x-signature=sample',
      durationMs: 86_000,
      media: 'https://www.douyin.com/aweme/v1/play/?video_id=v0200sample',
    },
    stats: { likes: 128_000, comments: 3412, collects: 26_000, shares: 9821 },
    readAt,
    readMethod: 'browser',
    sources: [DOUYIN_POST, douyinPlayer(DOUYIN_ID)],
  },
  xiaohongshu: {
    kind: 'post',
    platform: '小红书',
    url: NOTE,
    author: { name: '周末散步', avatar: 'https://sns-avatar-qc.xhscdn.com/avatar/sample.jpg', verified: false },
    title: '沿着运河走了一下午',
    text: '#城市漫步 #运河 #周末去哪儿',
    publishedAt: '2026-02-28 20:15 · 浙江',
    images: [1, 2, 3, 4, 5, 6].map((place) => `https://sns-webpic-qc.xhscdn.com/sample/${place}.webp`),
    stats: { likes: 2318, comments: 96, collects: 874 },
    readAt,
    readMethod: 'browser',
    sources: [NOTE],
  },
  bilibili: {
    kind: 'post',
    platform: 'B站',
    url: BILIBILI_POST,
    author: { name: '动手物理', avatar: 'https://i0.hdslb.com/bfs/face/sample.jpg', verified: false },
    title: '十分钟看懂彩虹是怎么来的',
    text: '一杯水、一支手电筒，在家就能做的实验。',
    publishedAt: '2026-02-20 12:00:00',
    images: [],
    video: {
      kind: 'embed',
      url: bilibiliPlayer(BVID),
      poster: 'https://i0.hdslb.com/bfs/archive/sample.jpg',
      durationMs: 612_000,
    },
    stats: { likes: 54_000, collects: 21_000, shares: 3050, coins: 18_000, viewsText: '86.4万', danmakuText: '2741' },
    readAt,
    readMethod: 'browser',
    sources: [BILIBILI_POST, `https://player.bilibili.com/player.html?bvid=${BVID}`],
  },
}

/**
 * Gives a deep copy, so a caller may change its card without changing the next one's. Only the
 * type limits `source`: a name without a record would give `undefined`, so text from outside has
 * to pass `sampleSourceSchema` first.
 */
export function browserPostSample(source: keyof typeof POSTS): PostCard {
  return structuredClone(POSTS[source])
}
