import { expect, test } from 'vitest'
import { type Sites, standInSites, X_POST, xSite } from '../../../test/sites.ts'
import { findAudio } from './audio-source.ts'

async function find(sourceUrl: string, media?: string, sites: Sites = {}, signal = new AbortController().signal) {
  return findAudio(sourceUrl, media, { fetch: (await standInSites(sites)).fetch, signal })
}

const BILIBILI = 'https://m.bilibili.com/video/BV1a'
const NOTE = 'https://www.xiaohongshu.com/explore/1'

test("Bilibili's smallest track of the part that was watched", async () => {
  // The track's name carries the `cid` it was asked for, which shows the part that was chosen. A
  // null `backupUrl` must be bearable too.
  const audio = (cid: string | null) => [
    { bandwidth: 9, baseUrl: 'large', backupUrl: null },
    { bandwidth: 1, baseUrl: `small of ${cid}`, backupUrl: ['mirror'] },
  ]
  const sites: Sites = {
    'api.bilibili.com/x/web-interface/view': () =>
      Response.json({ data: { cid: 10, pages: [{ cid: 11 }, { cid: 12 }] } }),
    'api.bilibili.com/x/player/playurl': ({ searchParams }) =>
      Response.json({ data: { dash: { audio: audio(searchParams.get('cid')) } } }),
  }
  // Parts count from 1. No number, or one that can't be read, means the first part; a number past
  // the last falls back to the video's own `cid`, 10.
  for (const [query, cid] of [
    ['', 11],
    ['?p=2', 12],
    ['?p=3', 10],
    ['?p=x', 11],
  ]) {
    expect(await find(BILIBILI + query, undefined, sites)).toEqual({
      urls: [`small of ${cid}`, 'mirror'],
      referer: 'https://www.bilibili.com/',
      mirrors: true,
    })
  }
})

test("X's two smallest files, else its first, else the card's", async () => {
  // Out of order on purpose: of 3, 1 and 2 the answer must be 1 and then 2. The playlist has no
  // bitrate and must not be taken for the smallest.
  const variants = [3, 1, 2].map((bitrate) => ({ content_type: 'video/mp4', bitrate, url: `${bitrate}` }))
  const mediaDetails = [
    {},
    { video_info: { variants: [{ content_type: 'application/x-mpegURL', url: 'list' }, ...variants] } },
  ]
  const detailed = { 'cdn.syndication.twimg.com/tweet-result': () => Response.json({ mediaDetails }) }
  const media = 'https://video.twimg.com/card.mp4'
  expect(await find(X_POST, media, detailed)).toEqual({ urls: ['1', '2'], referer: 'https://x.com/' })
  expect((await find(X_POST, media, xSite)).urls).toEqual(['https://video.twimg.com/small.mp4'])
  // Without any site the metadata can't be read, and the card's address steps in.
  expect(await find(X_POST, media)).toEqual({ urls: [media], referer: 'https://x.com/' })
})

const linkTo = (url: string) =>
  `http://localhost/api/social-post/media/${Buffer.from(JSON.stringify({ url, referer: 'https://weibo.com/1' })).toString('base64url')}?owner=a`
const PLAY = 'https://www.douyin.com/aweme/v1/play/?video_id=v_1'

// The source is the same note each time, so the referer has to come from the media: from its host,
// or from inside the link. Douyin's address keeps only its `video_id`.
test.each([
  ['https://v.xhscdn.com/a.mp4', 'https://v.xhscdn.com/a.mp4', 'https://www.xiaohongshu.com/'],
  [linkTo('https://f.sinaimg.cn/a.mp4'), 'https://f.sinaimg.cn/a.mp4', 'https://weibo.com/'],
  [`${PLAY}&sign=1`, PLAY, 'https://www.douyin.com/'],
])("the card's address %s is used", async (media, url, referer) => {
  expect(await find(NOTE, media)).toEqual({ urls: [url], referer })
})

// The last address is on an accepted host, but its path makes it a media link, and "abc" can't be
// unpacked.
test.each([
  'http://v.xhscdn.com/a.mp4',
  'https://v.xhscdn.com:8443/a.mp4',
  'https://a@v.xhscdn.com/a.mp4',
  `${PLAY}/..`,
  linkTo('https://notxhscdn.com/a.mp4'),
  'https://v.xhscdn.com/api/social-post/media/abc',
])("the card's address %s is not", async (media) => {
  await expect(find(NOTE, media)).rejects.toThrow(
    '这张小红书卡片是旧的，里面没有视频地址。让墨萤重新读一次这条小红书链接，再点转录。',
  )
})

// 422 stands for a video whose sound isn't to be had from its address, 502 for a site that should
// have delivered and didn't.
test.each([
  ['https://www.bilibili.com/bangumi/1', 422, 'B站没有公开这条视频的音轨地址'],
  [BILIBILI, 502, 'B站没有返回这条视频的音轨'],
  [X_POST, 422, 'X 没有公开这条视频的音轨地址'],
  ['https://v.douyin.com/a', 422, '这张抖音卡片是旧的'],
  ['https://notdouyin.com/a', 422, '这个平台没有公开这条视频的音轨地址'],
])('%s has no sound to be found', async (url, status, message) => {
  await expect(find(url)).rejects.toMatchObject({ status, message: expect.stringContaining(message) })
})

// Failed metadata of X normally leads on to the card's address, so an abort has to be told apart
// from it and surface with its own reason.
test.each([BILIBILI, X_POST])('an abort is no failure of %s', async (url) => {
  await expect(find(url, undefined, {}, AbortSignal.abort(new Error('stopped')))).rejects.toThrow('stopped')
})
