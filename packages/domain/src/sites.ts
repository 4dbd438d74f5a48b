/**
 * The hosts of the sites whose pages become cards, in one place. A host is always compared after parsing, whole or
 * below a dot: "x.com.example" and "notx.com" are strangers.
 */

/** The product's public web site. A build setting: `.invalid` never resolves. */
export const PRODUCT_SITE = 'https://www.orvanel.invalid/'

/** `domains` are those of a site's own pages: the present one first, then any former one. */
export const SITES = {
  x: {
    domains: ['x.com', 'twitter.com'],
    shortLinks: 't.co',
    metadata: 'cdn.syndication.twimg.com',
    cdn: 'twimg.com',
    pictures: 'pbs.twimg.com',
    videos: 'video.twimg.com',
  },
  bilibili: {
    domains: ['bilibili.com'],
    www: 'www.bilibili.com',
    api: 'api.bilibili.com',
    player: 'player.bilibili.com',
    cdn: 'hdslb.com',
  },
  weibo: { domains: ['weibo.com'], mobile: 'm.weibo.cn', cdns: ['sinaimg.cn', 'sinaimg.com'] },
  douyin: {
    domains: ['douyin.com'],
    www: 'www.douyin.com',
    player: 'open.douyin.com',
    pictureCdn: 'douyinpic.com',
    videoCdn: 'douyinvod.com',
  },
  xiaohongshu: {
    domains: ['xiaohongshu.com'],
    www: 'www.xiaohongshu.com',
    feedApi: 'edith.xiaohongshu.com',
    cdn: 'xhscdn.com',
  },
  youtube: {
    domains: ['youtube.com'],
    shortLinks: 'youtu.be',
    thumbnails: 'i.ytimg.com',
    player: 'www.youtube-nocookie.com',
  },
  vimeo: { domains: ['vimeo.com'], player: 'player.vimeo.com' },
} as const

/** Whether the host is one of the site's domains, bare or with one of these labels in front. */
export function isSiteHost(hostname: string, site: { domains: readonly string[] }, labels = ['www']): boolean {
  return site.domains.some((domain) => hostname === domain || labels.some((label) => hostname === `${label}.${domain}`))
}

/** Whether the host is one of these domains or lies anywhere below one. */
export function isWithinDomains(hostname: string, domains: readonly string[]): boolean {
  return domains.some((domain) => hostname === domain || hostname.endsWith(`.${domain}`))
}

/** The absolute form of an http(s) address without a user name or password. Anything else yields nothing. */
export function resolveHttpUrl(value: unknown, base?: string): string | undefined {
  const url = typeof value === 'string' && value.trim() ? URL.parse(value.trim(), base) : null
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url.href : undefined
}

export function overHttps(address: string): string {
  return address.replace(/^http:/, 'https:')
}
