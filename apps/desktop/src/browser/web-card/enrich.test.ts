/** Cards of pages in a real browser. The sites are fixtures under their own host names. */
import { browserWebsitePage } from '@assistant/domain/browser-website'
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest'
import { lacks } from '../../../../server/test/programs.ts'
import { AgentRun, runtimeFor, UserChrome } from '../../../test/user-chrome.ts'
import type { TamskBrowserCU } from '../cu-runtime.ts'

/**
 * The id 9 must also be a segment of the file's path, or `xVideo` passes the file over. The 1500
 * milliseconds become the text 1.5 in the card.
 */
const X_VIDEO = {
  id_str: '9',
  media_url_https: 'cover.jpg',
  video_info: { duration_millis: 1500, variants: [{ content_type: 'video/mp4', url: 'https://v.test/9/a.mp4' }] },
}
/**
 * The post has no user, so `xSocial` finds nothing in it while `xVideo` still finds the video. The
 * card of `X_POST` therefore keeps its author, text and counts from the markup and takes only the
 * video, cover and duration from here.
 */
const X_DATA = { data: [{ rest_id: '42', legacy: { extended_entities: { media: [X_VIDEO] } } }] }
/**
 * Post 42 sits among things that must not reach its card: the post above it, the translation
 * inside its text, and the picture and badge of the quoted post. Its video has a `blob:` address,
 * which sends `completed` to the observed response that the script at the end fetches.
 */
const X_POST = `<article data-testid="tweet"><a href="/other/status/41"></a><p data-testid="tweetText">上文</p></article>
  <article data-testid="tweet"><a href="/ann/status/42/history"><time datetime="2026-01-02"></time></a>
  <div data-testid="Tweet-UserAvatar"><img src="ann.jpg"></div>
  <div data-testid="User-Name"><a href="/ann"> Ann </a><a href="/org/x"><img src="profile_images/org"></a></div>
  <p data-testid="tweetText">原文<b>加粗<font class="a immersive-translate-target">译文</font></b></p>
  <img src="//pbs.twimg.com/media/own"><video src="blob:x"></video>
  <div role="link"><div data-testid="User-Name">Bob<i data-testid="icon-verified"></i></div>
    <p data-testid="tweetText">引文</p><img src="//pbs.twimg.com/media/quoted"></div>
  <div role="group" aria-label="3 likes"><i data-testid="unlike" aria-label="3 Likes"></i><a href="/analytics">7</a></div>
  </article><script>fetch('/graphql/TweetDetail?variables={"focalTweetId":"42"}').then((it) => it.text())</script>`

/**
 * Each entry is an address without its scheme, the page's HTML and the members that its card must
 * at least have. The note `bb` has its video's address only in the state script, with http there
 * and https in the card. The last page has no post in its markup at all, so its card has to wait
 * for the response that is requested after 1500 milliseconds.
 */
const POSTS = [
  [
    'x.com/ann/status/42',
    X_POST,
    {
      ...{ platform: 'X', author: 'Ann@ann', avatar: 'ann.jpg', text: '原文加粗', publishedAt: '2026-01-02' },
      ...{ verified: false, affiliateName: 'org', images: ['//pbs.twimg.com/media/own'] },
      ...{ video: 'https://v.test/9/a.mp4', poster: 'cover.jpg', duration: '1.5' },
      quoted: { author: 'Bob', verified: true, text: '引文', images: ['//pbs.twimg.com/media/quoted'] },
      stats: { likes: '3 Likes', viewsText: '7', summary: '3 likes' },
    },
  ],
  [
    'bilibili.com/video/BV1',
    `<meta property="og:image" content="c.jpg"><div id="viewbox_report"><h1>片名</h1></div>
    <div class="up-info-container"><a class="up-name">UP</a></div><i class="video-coin">1.2万</i>`,
    { platform: 'B站', title: '片名', author: 'UP', poster: 'c.jpg', stats: { coins: '1.2万', likes: '' } },
  ],
  [
    'weibo.com/1/A',
    `<div class="a__container"><b class="a__name">博主</b><i class="a__verified x"></i><p class="a__htmlText">正文</p><img class="a__picImg" src="1.jpg"></div>`,
    { platform: '微博', author: '博主', text: '正文', verified: true, images: ['1.jpg'] },
  ],
  [
    'weibo.com/1/B',
    `<article class="woo-panel-main"><p class="_nick_1"><b class="_name_1">博主</b></p><div class="wbpro-feed-ogText"><p class="_wbtext_1">正文</p></div>
    <div class="picture"><img src="1.jpg"><img src="1.jpg"></div><footer aria-label="4,5"></footer></article>`,
    { platform: '微博', author: '博主', images: ['1.jpg'], stats: { shares: '4', comments: '5', likes: '' } },
  ],
  [
    'www.xiaohongshu.com/explore/aa',
    `<meta name="og:xhs:note_like" content="8"><div id="noteContainer"><div class="author-wrapper"><img src="a.jpg"><b class="username">薯</b></div>
    <div class="swiper-slide swiper-slide-duplicate"><img src="2.jpg"></div><div class="swiper-slide"><img src="1.jpg"></div></div>`,
    { platform: '小红书', author: '薯', images: ['1.jpg'], poster: '', stats: { likes: '8' } },
  ],
  [
    'www.xiaohongshu.com/explore/bb',
    `<meta name="og:type" content="video"><meta property="og:image" content="//a.xhscdn.com/c"><div id="noteContainer"><p class="author-wrapper"><img src="a.jpg"></div>
    <script>window.__INITIAL_STATE__={"pad":"${'x'.repeat(150_000)}","note":{"noteDetailMap":{"bb":{"note":{"type":"video","user":{"nickName":"薯"},"video":{"media":{"stream":{"h264":[{"masterUrl":"http://v.test/a.mp4"}]}}}}}}}};</script>`,
    { platform: '小红书', author: '薯', video: 'https://v.test/a.mp4' },
  ],
  [
    // Chromium opens the real host only over https.
    'douyin.test/video/1',
    `<div data-e2e="detail-video-info"><h1>文案</h1></div><p data-e2e="live-avatar"><img alt="作者" src="a.jpg"></p><video><source src="/x"><source src="/aweme/v1/play/?v=1"></video>`,
    { platform: '抖音', text: '文案', author: '作者', video: '/aweme/v1/play/?v=1' },
  ],
  [
    'x.com/late/status/42',
    `<script>setTimeout(() => fetch('/TweetResultByRestId?variables={"tweetId":"42"}').then((it) => it.text()), 1500)</script>`,
    { platform: 'X', author: '晚到', text: '还没画出来' },
  ],
] as const

// All cases share one browser and one runtime, and pages are registered by path alone, so two
// cases must not use the same path for different pages.
describe.skipIf(lacks('chromium'))('the card of', () => {
  let chrome: UserChrome
  let runtime: TamskBrowserCU

  beforeAll(async () => {
    chrome = new UserChrome()
    // This is an upper limit and not a delay: a read returns as soon as a response with the post
    // has finished.
    runtime = await runtimeFor(chrome, { postDataMs: 45_000 })
    chrome.pages['/graphql/TweetDetail'] = JSON.stringify(X_DATA)
    const core = { user_results: { result: { core: { name: '晚到' } } } }
    // Unlike the other answer, this one names its user and has a text, so it can fill a card by
    // itself.
    chrome.pages['/TweetResultByRestId'] = JSON.stringify({ rest_id: '42', core, legacy: { full_text: '还没画出来' } })
    await chrome.start()
  })
  // The browser is removed even if closing the runtime fails.
  afterAll(() => runtime.close().finally(() => chrome.remove()))

  /** The card as the server takes it, after each reading. */
  async function visit(address: string, html: string) {
    const url = new URL(`http://${address}`)
    const run = new AgentRun(runtime)
    // Registered before the first call, so the run also ends when an expectation fails.
    onTestFinished(() => run.end())
    // The page must be in place before `open` asks for it.
    chrome.pages[url.pathname] = html
    // The tool's result passes through JSON text, so the test sees what the server's own parser
    // makes of it, and undefined where there is no card.
    const cardAfter = async (tool: string, args = {}) => browserWebsitePage(JSON.stringify(await run.call(tool, args)))
    return { card: await cardAfter('open', { url: url.href }), reread: () => cardAfter('read') }
  }

  test('an ordinary page has its tags and its first data blocks; a nameless one has none', async () => {
    // Twelve blocks, the first of 150,000 characters and the others of one, go past both the limit
    // on length and the limit on number.
    const blocks = Array.from(
      { length: 12 },
      (_, n) => `<script type="application/ld+json">${'x'.repeat(n ? 1 : 150_000)}</script>`,
    )
    const tags = '<title>文章</title><meta property="og:video:secure_url" content="v.mp4"><article></article>'
    const { card } = await visit('news.test/a#part', tags + blocks.join(''))
    expect(card).toMatchObject({ title: '文章', hasArticle: true, meta: { 'og:video': 'v.mp4', author: '' } })
    // The first block is cut to 100,000 characters and nine short ones follow, so ten of the
    // twelve are kept.
    expect(card?.jsonLd.map(({ length }) => length)).toEqual([100_000, ...Array(9).fill(1)])
    // No post page matches this address, so the read of observed responses returns at once in
    // spite of the 45 seconds allowed.
    expect(card?.social).toBeUndefined()
    // With no title, no `og:title` and no author, `withWebCard` returns the result as it was.
    expect((await visit('news.test/b', '无题')).card).toBeUndefined()
  })

  test.for(POSTS)('%s has its post', async ([address, html, social]) => {
    const { reread } = await visit(address, html)
    // When the markup already has a usable post, a reading doesn't wait for the site's response,
    // so the first card may still lack the video. Reading again until the members match allows for
    // that.
    await expect.poll(async () => (await reread())?.social).toMatchObject(social)
  })
})
