import type { PostCard } from '@assistant/domain/post-card'
import { expect, test } from 'vitest'
import { type Sites, standInSites, X_POST, xMetadata, xSite } from '../../../test/sites.ts'
import { readSocialPost } from './read.ts'
import { xMetadataUrl, xPostCompleter } from './x.ts'

const METADATA = 'cdn.syndication.twimg.com/tweet-result'
/**
 * A function, so that each request gets a fresh `Response`: a body can be read only once.
 */
const html = (page: string) => () => new Response(page)

async function read(url: string, sites: Sites) {
  return readSocialPost(url, (await standInSites(sites)).fetch)
}

test('a post of X has the text of its page and the rest of its metadata', async () => {
  const { fetch, requests } = await standInSites(xSite)
  // The old domain, the "/photo/1" and the query all fall away, leaving the one address that the
  // card and its sources use. The text itself has ` on X: "` and a line break in it, so the
  // heading must be matched from the first such phrase to the very last quote.
  expect(await readSocialPost(`https://www.twitter.com/ann/status/${xMetadata.id_str}/photo/1?s=2`, fetch)).toEqual({
    kind: 'post',
    platform: 'X',
    url: X_POST,
    author: {
      name: 'Ann',
      handle: '@ann',
      avatar: 'https://pbs.twimg.com/ann.png',
      verified: true,
      affiliate: { name: 'Club', avatar: 'https://pbs.twimg.com/club.png' },
    },
    text: 'Said on X: "hi"\n& bye',
    publishedAt: xMetadata.created_at,
    images: ['https://pbs.twimg.com/photo.png'],
    video: { url: 'https://video.twimg.com/large.mp4', poster: 'https://pbs.twimg.com/poster.png', durationMs: 5000 },
    stats: { likes: 7, comments: 2 },
    readAt: expect.any(String),
    sources: [X_POST, xMetadataUrl(xMetadata.id_str)],
  })
  // The ending admits neither a zero nor a dot, which `xMetadataUrl` strips from the token.
  expect(xMetadataUrl(xMetadata.id_str)).toMatch(/&lang=en&token=4d2[1-9a-z]+$/)
  for (const { headers } of requests)
    expect(headers.get('User-Agent')).toMatch(/^OrvanelBot\/1\.0 \(link preview; \+https:/)
})

/**
 * The changes replace whole top-level fields: passing `stat: { danmaku }` leaves no other count in
 * the state. The part lasts 60 seconds and the video 90, so the card's duration tells which of
 * them was used.
 */
function bilibili(changes: object): Sites {
  const videoData = {
    bvid: 'BV1a',
    title: '彩虹',
    desc: '-',
    pic: 'http://i0.hdslb.com/cover.jpg',
    pubdate: 1_700_000_000,
    duration: 90,
    pages: [{ duration: 60 }],
    owner: { name: '安', face: 'http://i0.hdslb.com/face.jpg' },
    stat: { like: 1, reply: 2, share: 3, favorite: 4, coin: 5, view: 6, danmaku: 12_345 },
    ...changes,
  }
  // The first script already holds the `;(function(){})` that also follows the state, so cutting
  // the page at its first occurrence would lose the state.
  const page = `<script>;(function(){})</script><script>window.__INITIAL_STATE__=${JSON.stringify({ videoData })};(function(){})`
  return { 'www.bilibili.com/video/BV1a/': html(page) }
}

test('a video of Bilibili is read from the state in its page', async () => {
  // The pictures change from http to https, a description of "-" counts as no text, the date goes
  // from seconds to ISO, and 12,345 is shortened to 1.2万.
  expect(await read('https://m.bilibili.com/video/BV1a?p=1', bilibili({}))).toMatchObject({
    url: 'https://www.bilibili.com/video/BV1a',
    author: { name: '安', avatar: 'https://i0.hdslb.com/face.jpg' },
    title: '彩虹',
    text: '',
    publishedAt: '2023-11-14T22:13:20.000Z',
    video: { kind: 'embed', poster: 'https://i0.hdslb.com/cover.jpg', durationMs: 60_000 },
    stats: { likes: 1, comments: 2, shares: 3, collects: 4, coins: 5, views: 6, danmakuText: '1.2万' },
  })
  // Below 10,000 the number stays as it is. 100,000 / 10,000 gives 10万 without a ".0", and
  // 250,000,000 / 100,000,000 gives 2.5亿.
  for (const [danmaku, danmakuText] of [
    [999, '999'],
    [100_000, '10万'],
    [250_000_000, '2.5亿'],
  ]) {
    const { stats } = await read('https://bilibili.com/video/BV1a/', bilibili({ stat: { danmaku } }))
    expect(stats).toEqual({ danmakuText })
  }
})

/**
 * The wanted class is the second of two, the `<br>` has to become a line break, and the outer
 * spaces have to go.
 */
const BODY = '<p class="a x__htmlText"> 下雨<br>了 </p>'
const weibo = (page: string): Sites => ({ 'weibo.com/2/detail/5': html(page) })

test("a post of Weibo is read from the desktop site, and only its container's pictures count", async () => {
  // Nearly everything here has a decoy: a picture before the container, an avatar that is no
  // `img`, a "nickname" that ends in "name" but not in "__name", and a picture without a `src`,
  // which must not leave a gap in the images.
  const page = `<img class="x__picImg" src="outside"><div class="y__container"><i class="x__verified"></i>
    <span class="x__avatar"></span><img class="x__avatar" src="face"><b class="x__nickname">No</b><b class="x__name"> 安 </b>
    <time class="x__meta">1-2</time>${BODY}<img class="x__picImg" src="one"><img class="x__picImg"></div>`
  expect(await read('https://m.weibo.cn/detail/5?from=share', weibo(page))).toMatchObject({
    url: 'https://weibo.com/2/detail/5',
    author: { name: '安', avatar: 'face', verified: true },
    text: '下雨\n了',
    publishedAt: '1-2',
    images: ['one'],
  })
})

const WEIBO_POST = 'https://weibo.com/2/detail/5'
const NO_BODY = 'X 没有返回这条帖子的完整正文'

// The 422 rows are refused for their address alone. The 502 rows go one step further each time: an
// error status, a page without a body, a body without a container, a container without an author.
// The last four answer with the wrong video, the metadata of another post, metadata that is no
// JSON, and a page whose heading quotes no post.
test.each<[string, Sites, number, string]>([
  ['https://x.com.example/ann/status/1', {}, 422, '这轮试读支持 X、B站视频和微博的具体帖子链接'],
  ['https://www.bilibili.com/read/1', {}, 422, '这轮试读支持 X、B站视频和微博的具体帖子链接'],
  ['https://x.com/ann', {}, 422, '请填一条具体的 X 帖子链接'],
  ['https://m.weibo.cn/status/5', {}, 422, '请填一条具体的微博链接'],
  [WEIBO_POST, {}, 502, '帖子来源返回 HTTP 404'],
  [WEIBO_POST, weibo('登录'), 502, '微博页面没有返回帖子正文，可能需要登录'],
  [WEIBO_POST, weibo(BODY), 502, '微博页面没有返回帖子信息'],
  [WEIBO_POST, weibo(`<div class="x__container">${BODY}</div>`), 502, '微博页面没有返回作者或发布时间'],
  ['https://bilibili.com/video/BV1a', bilibili({ bvid: 'BV2' }), 502, 'B站没有返回这个视频的信息'],
  [X_POST, { ...xSite, [METADATA]: () => Response.json({ ...xMetadata, id_str: '2' }) }, 502, NO_BODY],
  [X_POST, { ...xSite, [METADATA]: html('<html>') }, 502, NO_BODY],
  [X_POST, { ...xSite, [X_POST.slice('https://'.length)]: html('<h1>Sign in</h1>') }, 502, NO_BODY],
])('%s fails (case %#)', async (url, sites, status, message) => {
  await expect(read(url, sites)).rejects.toMatchObject({ status, message })
})

test('a card from the browser gains what it lacks, by one request that has worked', async () => {
  // Empty at first, so the first completion fails and gives the card back unchanged. The object is
  // filled later, and the same `fetch` then finds the sites.
  const sites: Sites = {}
  const { fetch, requests } = await standInSites(sites)
  const completeXPost = xPostCompleter(fetch)
  const card: PostCard = {
    kind: 'post',
    platform: 'X',
    url: X_POST,
    author: { name: 'Seen', avatar: 'seen', verified: false },
    text: 'Seen',
    publishedAt: '',
    images: [],
    video: { kind: 'original', url: X_POST, poster: 'seen', durationMs: 0 },
    stats: { likes: 0, views: 9 },
    readAt: '',
    sources: [],
  }
  expect(await completeXPost(card)).toEqual(card)

  Object.assign(sites, xSite)
  // A count of 0 likes is a value and stays, while a duration of 0 counts as lacking and becomes
  // 5000. The poster, avatar and text that were seen also stay.
  const completed: PostCard = {
    ...card,
    author: { ...card.author, verified: true, affiliate: { name: 'Club', avatar: 'https://pbs.twimg.com/club.png' } },
    images: ['https://pbs.twimg.com/photo.png'],
    video: { url: 'https://video.twimg.com/large.mp4', poster: 'seen', durationMs: 5000 },
    stats: { likes: 0, views: 9, comments: 2 },
  }
  expect(await Promise.all([card, card].map(completeXPost))).toEqual([completed, completed])
  // This card has an avatar, an affiliate and a playable file, so it causes no request although
  // its id is new. The next one is on a host that merely ends in "x.com".
  await completeXPost({ ...completed, url: 'https://x.com/ann/status/2' })
  await completeXPost({ ...card, url: 'https://notx.com/ann/status/3' })
  // One request that failed and one that both simultaneous completions shared.
  expect(requests).toHaveLength(2)
})
