/*
 * Checks how posts are found in the sites' own data, without a browser. For the observed
 * responses, an event emitter plays the engine and a fake `call` hands out bodies by request id,
 * so `PostResponses` does its real recording, matching and waiting. The other groups give literal
 * API objects or page state straight to the functions that turn them into posts. Each call of
 * `tab` starts with an empty record, so no test sees another's responses.
 */
import { EventEmitter } from 'node:events'
import { describe, expect, test } from 'vitest'
import { PostResponses } from './observed-media.ts'
import { xSocial, xVideo } from './x.ts'
import { noteInState, xhsSocial } from './xiaohongshu.ts'

describe('observed responses', () => {
  const NOTE = 'https://www.xiaohongshu.com/explore/aa'
  const FEED = 'https://edith.xiaohongshu.com/api/sns/web/v1/feed'
  // The feed's address doesn't name the note, so only the `id` in the body tells whose post it is.
  const feed = (nickname: string, id = 'aa') =>
    JSON.stringify({ data: { items: [{ id, note_card: { user: { nickname } } }] } })

  function tab() {
    const engine = Object.assign(new EventEmitter(), { cdpEvents: [] })
    const posts = new PostResponses(engine)
    const bodies: object[] = []
    const receive = (body: string, { tabId = 1, status = 200, url = FEED, base64Encoded = false } = {}) => {
      // `push` returns the new length, so request ids start at 1 and `call` subtracts 1 to find
      // the body.
      const requestId = bodies.push({ body, base64Encoded })
      const params = { requestId, response: { status, url } }
      // The order matters: `loadingFinished` only marks a response that is already recorded, and a
      // read skips those that are unfinished.
      for (const method of ['Network.responseReceived', 'Network.loadingFinished'])
        engine.emit('event', { tabId, method, params })
    }
    const call = async (_: string, args: object) => {
      // Going through JSON turns `args`, typed only as an object, into a value whose members can
      // be read.
      const text = JSON.stringify(bodies[JSON.parse(JSON.stringify(args)).command.params.requestId - 1])
      return { content: [{ type: 'text' as const, text }] }
    }
    const author = async (options = {}) => (await posts.read({ call }, 1, NOTE, options))?.social?.author
    return { receive, author, read: (url: string) => posts.read({ call }, 1, url) }
  }

  test('the newest that holds the page’s post wins, of this tab’s last forty', async () => {
    const { receive, author } = tab()
    receive(feed('older'))
    receive(Buffer.from(feed('对')).toString('base64'), { base64Encoded: true })
    receive(feed('another note', 'bb'))
    receive(feed('another tab'), { tabId: 2 })
    receive(feed('not modified'), { status: 304 })
    receive(feed('another host'), { url: FEED.replace('.com', '.com.example') })
    // One character over the limit. The padding is spaces, which JSON allows at the end, so it is
    // the length alone that rules this body out.
    receive(feed('too long').padEnd(4_000_001))
    // The 304 and the foreign host are never recorded, so these 36 bring the total to 41. That
    // pushes out `older` and leaves the base64 body as the oldest of the forty. The other tab's
    // response takes up a place too.
    for (let more = 0; more < 36; more++) receive('not JSON')
    expect(await author()).toBe('对')
    // One more pushes out the base64 body, and nothing that is left holds the note.
    receive('not JSON')
    expect(await author()).toBeUndefined()
  })

  // The address asks for video 7 in every case. Details of video 8 are no post for this page,
  // while an unfit play id only empties the video.
  test.for([
    ['7', 'v_1', 'https://www.douyin.com/aweme/v1/play/?video_id=v_1'],
    ['7', 'v-1&x=y', ''],
    ['8', 'v_1', undefined],
  ])('Douyin’s video 7 from the details of %s with the play id %s', async ([aweme_id, uri, video]) => {
    const { receive, read } = tab()
    const aweme_detail = { aweme_id, author: { nickname: '作者' }, video: { play_addr: { uri } } }
    receive(JSON.stringify({ aweme_detail }), { url: 'https://www.douyin.com/aweme/v1/web/aweme/detail/?aweme_id=7' })
    expect((await read('https://www.douyin.com/video/7'))?.social?.video).toBe(video)
  })

  test('a read waits for the response, or until its run ends', async () => {
    const { receive, author } = tab()
    const ending = new AbortController()
    // Both reads run up to their first wait before the next line, so each has its waiter
    // registered when the abort comes.
    const [patient, ended] = [author({ waitMs: 600_000 }), author({ waitMs: 600_000, signal: ending.signal })]
    ending.abort()
    expect(await ended).toBeUndefined()
    // Finishing this response wakes the patient read, long before its ten minutes are over.
    receive(feed('晚到'))
    expect(await patient).toBe('晚到')
  })
})

describe('a post of X', () => {
  const by = (name: string) => ({
    user_results: { result: { core: { name, screen_name: 'h' }, is_blue_verified: true } },
  })
  // The best bitrate is neither first nor last, so taking a variant by position would fail. The
  // query after `.mp4` must not matter, as only the path is checked.
  const video = (id: string) => ({
    id_str: id,
    url: `https://t.co/v${id}`,
    video_info: {
      variants: [1, 3, 2].map((bitrate) => ({
        bitrate,
        content_type: 'video/mp4',
        url: `https://v.test/${id}/${bitrate}.mp4?t`,
      })),
    },
  })
  const post = {
    core: by('Ann'),
    views: { count: '9' },
    legacy: {
      full_text: '@bob 😀 &amp;lt; https://t.co/a https://t.co/v7 cut',
      display_text_range: [5, 42],
      created_at: 'Fri Jan 02 03:04:05 +0000 2026',
      reply_count: 0,
      entities: { urls: [{ url: 'https://t.co/a', display_url: 'a.test/$&' }] },
      extended_entities: { media: [{ type: 'photo', media_url_https: 'p.jpg' }, video('7'), video('8')] },
    },
    quoted_status_result: {
      result: {
        tweet: { core: by('Bob'), legacy: {}, note_tweet: { note_tweet_results: { result: { text: '长文' } } } },
      },
    },
  }

  // `&amp;lt;` is unescaped just once, `$&` stays as written, and a count of 0 is still listed.
  test('reads as its page shows it', () => {
    expect(xSocial(post)).toMatchObject({
      author: 'Ann@h',
      verified: true,
      text: '😀 &lt; a.test/$&',
      publishedAt: '2026-01-02T03:04:05.000Z',
      images: ['p.jpg'],
      video: 'https://v.test/7/3.mp4?t',
      quoted: { author: 'Bob@h', text: '长文', publishedAt: '' },
      stats: { summary: '0 replies, 9 views', viewsText: '9' },
    })
  })

  test('has the video whose cover the page shows', () => {
    // The 8 in the cover's path selects the second video; without a cover the first one is taken.
    expect(xVideo(post, 'https://p.test/ext_tw_video_thumb/8/a.jpg')?.video).toBe('https://v.test/8/3.mp4?t')
  })
})

describe('a note of Xiaohongshu', () => {
  // In the first case `a.flv` is smaller but no MP4, and `b.mp4` states no size, so `c.MP4?s`
  // wins. In the last, the address without a query is preferred and its http becomes https.
  test.for([
    [
      'the smallest MP4',
      [{ master_url: 'a.flv', size: 1 }, { master_url: 'b.mp4' }, { master_url: 'c.MP4?s', size: 9 }],
      'c.MP4?s',
    ],
    [
      'the smallest of all without one',
      [
        { master_url: 'a.flv', size: 2 },
        { master_url: 'b.flv', size: 1 },
      ],
      'b.flv',
    ],
    ['an unsigned backup', [{ master_url: 'a.mp4?s', backup_urls: ['b.mp4?s', 'http://c.mp4'] }], 'https://c.mp4'],
  ] as const)('plays %s', ([, streams, video]) => {
    const note = {
      type: 'video',
      user: { nickname: '薯' },
      image_list: [{ url: 'c.jpg' }],
      video: { media: { stream: { h264: streams } } },
    }
    // The only picture of a video note is its cover, so it isn't listed among the images.
    expect(xhsSocial(note)).toMatchObject({ video, poster: 'c.jpg', images: [] })
  })

  test('is found in a state that is script and not JSON', () => {
    // The words `undefined` and `new Map(` inside the quoted text must survive, although the same
    // words outside quotes are script to be converted.
    const note = '{"desc":"undefined \\" new Map(","time":new Date(1000),"ipLocation":"沪","user":{"nickname":"薯"}}'
    const state = `{"a":undefined,"b":-Infinity,"c":new Set(),"note":{"noteDetailMap":new Map([["aa",{"note":${note}}]])}}; `
    expect(noteInState(state, 'aa')).toMatchObject({
      text: 'undefined " new Map(',
      publishedAt: '1970-01-01T00:00:01.000Z · 沪',
    })
    expect(noteInState(state, 'bb')).toBeUndefined()
  })
})
