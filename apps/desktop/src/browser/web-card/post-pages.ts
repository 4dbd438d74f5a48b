/** Which pages show one post, and which of a site's own API responses carry that post. */
import { isSiteHost, SITES } from '@assistant/domain/sites'
import { parseJson } from '@assistant/server/core/util/json'
import { douyinSocial } from './douyin.ts'
import { at, listAt, type Social, textAt } from './site-data.ts'
import { findPost, type PostVideo, xSocial, xVideo } from './x.ts'
import { xhsSocial } from './xiaohongshu.ts'

export interface FoundPost {
  social?: Social
  video?: PostVideo
}

interface PostApi {
  /** Whether a response comes from this API at all. */
  serves(response: URL): boolean
  /** Whether it may hold the post with this id. */
  carries(response: URL, id: string): boolean
  /** `poster` is the video cover that the page shows. */
  read(body: unknown, id: string, poster?: string): FoundPost
}

const X_API: PostApi = {
  serves: ({ hostname, pathname }) =>
    isSiteHost(hostname, SITES.x) && /\/(TweetDetail|TweetResultByRestId)$/.test(pathname),
  carries({ pathname, searchParams }, id) {
    const variables = parseJson(searchParams.get('variables') ?? '')
    return at(variables, pathname.endsWith('/TweetDetail') ? 'focalTweetId' : 'tweetId') === id
  },
  read(body, id, poster) {
    const post = findPost(body, id)
    return { social: xSocial(post), video: xVideo(post, poster) }
  },
}

const XIAOHONGSHU_API: PostApi = {
  serves: ({ hostname, pathname }) => hostname === SITES.xiaohongshu.feedApi && pathname === '/api/sns/web/v1/feed',
  carries: () => true,
  read(body, id) {
    const item = listAt(body, 'data.items').find((it) => at(it, 'id') === id)
    return { social: xhsSocial(at(item, 'note_card')) }
  },
}

const DOUYIN_DETAIL = '/aweme/v1/web/aweme/detail'
const DOUYIN_API: PostApi = {
  serves: ({ hostname, pathname }) => isSiteHost(hostname, SITES.douyin) && pathname.startsWith(DOUYIN_DETAIL),
  carries: ({ pathname, searchParams }, id) =>
    pathname.replace(/\/$/, '') === DOUYIN_DETAIL && searchParams.get('aweme_id') === id,
  read: (body, id) =>
    textAt(body, 'aweme_detail.aweme_id') === id ? { social: douyinSocial(at(body, 'aweme_detail')) } : {},
}

const POST_PAGES = [
  { site: SITES.x, path: /^\/[^/]+\/status\/(\d+)\/?$/, api: X_API },
  {
    site: SITES.xiaohongshu,
    path: /^\/(?:explore|discovery\/item|search_result)\/([\da-f]+)\/?$/,
    api: XIAOHONGSHU_API,
  },
  { site: SITES.douyin, path: /^\/video\/(\d+)\/?$/, api: DOUYIN_API },
]

/** The post that a page shows, where its site has data that we can read. */
export function postPage(pageUrl: string) {
  const url = URL.parse(pageUrl)
  const page = url && POST_PAGES.find(({ site }) => isSiteHost(url.hostname, site))
  const id = url && page?.path.exec(url.pathname)?.[1]
  return page && id ? { site: page.site, api: page.api, id } : undefined
}

export function isWatched(response: URL): boolean {
  return POST_PAGES.some(({ api }) => api.serves(response))
}
