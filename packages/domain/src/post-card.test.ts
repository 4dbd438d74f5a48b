/*
 * Feeds made-up page metadata through the browser schema and checks the card that comes out, or
 * which card would be shown. `pageOf` builds a valid post page for a platform, and each case
 * overrides just the fields it is about. One test compares a whole card of X; the table after it
 * checks single fields across platforms, and the last table covers pages that must not become a
 * post.
 */
import { expect, test } from 'vitest'
import { browserPageMetadataSchema } from './browser-website.ts'
import { websiteCardFromBrowser, websiteCardShown } from './post-card.ts'

/**
 * One address for each platform that fits its pattern in `POST_PAGES`. The ids in them come back
 * in the expected player addresses, such as "BV1a" and "7".
 */
const POSTS = {
  X: 'https://twitter.com/ann/status/1',
  B站: 'https://www.bilibili.com/video/BV1a/',
  微博: 'https://weibo.com/12/Ab3',
  小红书: 'https://www.xiaohongshu.com/explore/65af',
  抖音: 'https://www.douyin.com/video/7',
}
type Platform = keyof typeof POSTS

/**
 * `social` overrides the default author and text, and `page` may replace the url, which is how a
 * case puts a platform's fields on a foreign address. Parsing fills in the fields that a case
 * leaves out, such as images and title.
 */
function pageOf(platform: Platform, social: object, page: object = {}) {
  const fields = { platform, author: 'Ann', text: 'Hello', ...social }
  return browserPageMetadataSchema.parse({ url: POSTS[platform], ...page, social: fields })
}

// The page's title serves as the original: "Ann 安" begins with the title's "Ann" and what follows
// has CJK letters, so it is cut back to "Ann". The text is cut the same way.
test('a post of X loses what a translation extension has added', () => {
  // The two pictures differ only in their scheme, so they become one after the change to https,
  // and "blob:" is dropped. The exact 1,045 of the summary wins over the rounded "1K".
  const social = {
    author: 'Ann 安@ann_1·2h',
    text: 'Hello world\n你好，世界',
    avatar: 'http://pbs.twimg.com/a.png',
    affiliate: '//pbs.twimg.com/club.png',
    affiliateName: ' Club ',
    images: ['http://pbs.twimg.com/1.png', 'https://pbs.twimg.com/1.png', 'blob:x'],
    stats: {
      summary: '12 replies, 3 reposts, 1,045 Likes, 6 bookmarks, 789 views',
      likes: '1K',
      viewsText: '0.8K Views',
    },
    quoted: { author: '@bo', text: ' Hi ' },
  }
  // The title comes in two languages, each with its own pattern. The short links at the end of the
  // first must go before the comparison, or the text shown wouldn't start with it.
  for (const title of [
    'Ann on X: "Hello world https://t.co/a1 https://t.co/b2" / X',
    'X 上的 Ann：“Hello world” / X',
  ]) {
    expect(websiteCardFromBrowser(pageOf('X', social, { title, readAt: 'now' }))).toEqual({
      kind: 'post',
      platform: 'X',
      url: POSTS.X,
      author: {
        name: 'Ann',
        handle: '@ann_1',
        avatar: 'https://pbs.twimg.com/a.png',
        verified: false,
        affiliate: { name: 'Club', avatar: 'https://pbs.twimg.com/club.png' },
      },
      text: 'Hello world',
      quoted: { author: { name: '@bo', handle: '@bo', verified: false }, text: 'Hi', publishedAt: '', images: [] },
      publishedAt: '',
      images: ['https://pbs.twimg.com/1.png'],
      stats: { comments: 12, shares: 3, likes: 1045, bookmarks: 6, views: 789, viewsText: '0.8K' },
      readAt: 'now',
      readMethod: 'browser',
      sources: [POSTS.X],
    })
  }
})

const poster = 'https://a.example/poster.jpg'
/**
 * What `douyinPlayAddress` keeps: the video's id alone, so a "sign" parameter in the input must
 * vanish.
 */
const PLAY = 'https://www.douyin.com/aweme/v1/play/?video_id=v_1'
/**
 * The address for part one. "p=3.5" is floored to 3 and adds "&p=3", while "p=0" adds nothing.
 */
const PLAYER = 'https://player.bilibili.com/player.html?bvid=BV1a&autoplay=1&muted=0&danmaku=0&poster=1'

// Columns: platform, social fields, page fields, expected part of the card. "1:02:03" is (1 × 60 +
// 2) × 60 + 3 = 3723 seconds, and "live" is no number and gives 0. "12 weeks" counts 12, as a "w"
// before another letter is no factor; "赞 3" gives nothing because a count must come first.
// Timestamps convert with 10 or 13 digits, so the one with 12 stays as it is.
test.each<[Platform, object, object, object]>([
  ['X', { text: '你好，还有' }, { title: 'Ann on X: "你好" / X' }, { text: '你好，还有' }],
  ['X', { text: 'Hello, and more' }, { title: 'Ann on X: "Hello" / X' }, { text: 'Hello, and more' }],
  ['X', { stats: { summary: '2 条回复、3 次转帖、4 喜欢' } }, {}, { stats: { comments: 2, shares: 3, likes: 4 } }],
  [
    '微博',
    { author: 'a@b', stats: { likes: '1.2万', comments: '3.5k', shares: '1,024', collects: '赞 3', coins: '1.2.3' } },
    {},
    {
      author: { name: 'a@b' },
      stats: { likes: 12_000, comments: 3500, shares: 1024, collects: undefined, coins: undefined },
    },
  ],
  [
    '小红书',
    { stats: { likes: '12.3w', comments: '1千+', collects: '12 weeks' } },
    {},
    { stats: { likes: 123_000, comments: 1000, collects: 12 } },
  ],
  ['微博', { publishedAt: ' 发布于： 2024-05-01' }, {}, { publishedAt: '2024-05-01' }],
  ['微博', { publishedAt: '1700000000123 · 浙江' }, {}, { publishedAt: '2023-11-14T22:13:20.123Z · 浙江' }],
  ['微博', { publishedAt: '1700000000' }, {}, { publishedAt: '2023-11-14T22:13:20.000Z' }],
  ['微博', { publishedAt: '170000000012' }, {}, { publishedAt: '170000000012' }],
  [
    '微博',
    { poster, duration: '1:02:03' },
    {},
    { video: { kind: 'original', url: POSTS.微博, durationMs: 3_723_000 } },
  ],
  ['微博', { poster, duration: '26.376' }, {}, { video: { durationMs: 26_376 } }],
  ['微博', { poster, duration: 'live' }, { meta: { 'og:image': '/other.png' } }, { video: { poster, durationMs: 0 } }],
  [
    'B站',
    {},
    { url: `${POSTS.B站}?p=3.5`, meta: { 'og:image': poster, 'og:description': '视频播放量 12,345、弹幕量 6' } },
    { video: { kind: 'embed', url: `${PLAYER}&p=3`, poster }, stats: { views: 12_345 } },
  ],
  ['B站', { poster }, { url: `${POSTS.B站}?p=0` }, { video: { url: PLAYER } }],
  [
    '抖音',
    {},
    {},
    { video: { url: 'https://open.douyin.com/player/video?vid=7&autoplay=0', poster: '', media: undefined } },
  ],
  ['抖音', { video: `${PLAY}&sign=soon-void` }, {}, { video: { media: PLAY } }],
  ['小红书', { text: '好看[笑哭R] #运河[话题]# [备注]' }, {}, { text: '好看 #运河 [备注]', video: undefined }],
  [
    '小红书',
    { poster, video: 'http://v.xhscdn.com/a.mp4' },
    {},
    { video: { kind: 'original', url: POSTS.小红书, media: 'http://v.xhscdn.com/a.mp4' } },
  ],
])('%s: %j on %j', (platform, social, page, card) => {
  // Compares just the listed fields, but one listed as undefined must really be undefined.
  expect(websiteCardFromBrowser(pageOf(platform, social, page))).toMatchObject(card)
})

// Https and a host below the CDN's domain make the file playable, so `url` is the file and there
// is no `kind`. The same host over http, in the table above, stays "original".
test('a file on a media origin plays by itself', () => {
  const url = 'https://v.xhscdn.com/a.mp4'
  const card = websiteCardFromBrowser(pageOf('小红书', { poster, video: url }))
  expect(card).toHaveProperty('video', { url, poster, durationMs: 0 })
})

// Undefined means that nothing is shown by itself; a link card may still exist. "/u/123" fails the
// path pattern, a blank author or an empty post falls back to the link card, and the YouTube
// address counts as a video although the fields claim X.
test.each<[string, Platform, object, object, string | undefined]>([
  ['a post', '微博', {}, {}, 'post'],
  ['a profile', '微博', {}, { url: 'https://weibo.com/u/123' }, undefined],
  ['a stranger that claims a site', 'X', {}, { url: 'https://notx.com/ann/status/1' }, undefined],
  ['a post without an author', 'X', { author: ' ' }, {}, undefined],
  ['an empty post', 'X', { text: '' }, {}, undefined],
  ['a video with a player', 'X', {}, { url: 'https://youtu.be/abcdefghijk' }, 'video'],
  ['an address with a password', 'X', {}, { url: 'https://ann:pw@x.com/ann/status/1' }, undefined],
])('the card shown for %s', (_what, platform, social, page, shown) => {
  expect(websiteCardShown(pageOf(platform, social, page))).toBe(shown)
})
