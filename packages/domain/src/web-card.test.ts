/*
 * Builds cards from page metadata by way of the schema and `webCardFromBrowser`, and calls
 * `withoutSiteTail` directly for the title rules. The table of cards matches partially, so a row
 * names just the fields it is about, while the article test compares the whole card.
 */
import { expect, test } from 'vitest'
import { browserPageMetadataSchema } from './browser-website.ts'
import { webCardFromBrowser, withoutSiteTail } from './web-card.ts'

const url = 'https://www.shop.example/a/b'
/**
 * `page` is spread last, so a case can replace the default address.
 */
const cardOf = (page: object) => webCardFromBrowser(browserPageMetadataSchema.parse({ url, ...page }))
const withData = (...data: unknown[]) => ({ jsonLd: data.map((value) => JSON.stringify(value)) })

// A section goes with the site name only if the same separator stands on both sides and it has at
// most two words: "one two three" stays, and so does "Blog" between "-" and "|". In " | Site"
// nothing would be left, so the title returns unchanged.
test.each([
  ['Headline | Blog | Site', 'Headline'],
  ['Headline \u00a0- Blog - Site', 'Headline'],
  ['Headline | one two three | Site', 'Headline | one two three'],
  ['Headline - Blog | Site', 'Headline - Blog'],
  ['Blog — Site', 'Blog'],
  ['SITE | Headline | More', 'Headline | More'],
  ['Site | Site', 'Site'],
  ['Headline|Site', 'Headline|Site'],
  ['Headline | Other', 'Headline | Other'],
  [' | Site', ' | Site'],
])('the title %j becomes %j', (title, cleaned) => {
  expect(withoutSiteTail(title, 'Site')).toBe(cleaned)
})

// The broken string yields no nodes and the nulls yield empty ones. The product comes before the
// article, but articles are searched for first. The picture resolves against /a/b, so
// "../rain.png" lands at the root.
test('an article is found behind broken data, a null and a product', () => {
  const article = {
    '@type': ['Thing', 'NewsArticle'],
    headline: 'Rain | The Post',
    description: 'All day.',
    publisher: { name: 'The Post' },
    author: [{ name: 'Ann' }],
    image: [{ url: '../rain.png' }],
    datePublished: '2026-01-02',
  }
  const { jsonLd } = withData(null, { '@graph': [null, { '@type': 'Product' }] }, [{ mainEntity: article }])
  // `toEqual` ignores undefined fields, so the missing price, address, duration and player need no
  // mention.
  expect(cardOf({ jsonLd: ['{', ...jsonLd], readAt: 'now' })).toEqual({
    kind: 'article',
    url,
    site: 'The Post',
    title: 'Rain',
    description: 'All day.',
    image: 'https://www.shop.example/rain.png',
    author: 'Ann',
    publishedAt: '2026-01-02',
    readAt: 'now',
  })
})

/**
 * Covers the mobile host and a trailing slash, which is dropped before the path is matched.
 */
const SHORTS = 'https://m.youtube.com/shorts/abcdefghijk/'

// A price of 0 still counts, as it is text by the time it is tested. An author object without a
// name hides the meta author instead of falling back to it. The ten-character video id is one
// short, and a port rules out an embed. A Vimeo page gets its player only with a picture, and its
// host must be bare.
test.each<[object, object]>([
  [{}, { kind: 'webpage', site: 'shop.example', title: 'www.shop.example', description: '' }],
  [{ hasArticle: true, meta: { 'og:type': 'website' } }, { kind: 'article' }],
  [{ hasArticle: true, meta: { 'og:type': 'profile' } }, { kind: 'webpage' }],
  [
    { hasArticle: true, meta: { 'og:type': 'product', 'product:price:amount': '9' } },
    { kind: 'product', price: '9' },
  ],
  [withData({ '@type': 'Product', offers: [{ price: 0, priceCurrency: 'CNY' }] }), { price: 'CNY 0' }],
  [
    withData({ '@type': 'LocalBusiness', address: { addressLocality: '杭州', streetAddress: '西湖路' } }),
    { kind: 'place', address: '杭州 · 西湖路' },
  ],
  [{ ...withData({ '@type': 'Article', author: {} }), meta: { author: 'Bo' } }, { author: undefined }],
  [{ meta: { 'og:image': 'javascript:alert(1)' } }, { image: undefined }],
  [{ meta: { 'og:title': 'Big  News today', 'og:description': 'big news - Shop' } }, { description: '' }],
  [{ meta: { 'og:type': 'video.other' } }, { kind: 'video', player: undefined }],
  [
    { url: SHORTS, title: 'Now - YouTube', meta: { 'og:title': 'Earlier', 'og:site_name': 'YouTube' } },
    {
      kind: 'video',
      title: 'Now',
      image: 'https://i.ytimg.com/vi/abcdefghijk/hqdefault.jpg',
      player: 'https://www.youtube-nocookie.com/embed/abcdefghijk?autoplay=1',
    },
  ],
  [{ url: 'https://youtu.be/abcdefghijk' }, { kind: 'video' }],
  [{ url: 'https://www.youtube.com/watch?v=abcdefghij' }, { kind: 'webpage' }],
  [{ url: 'https://youtube.com:8443/watch?v=abcdefghijk' }, { kind: 'webpage' }],
  [
    { url: 'https://vimeo.com/12', meta: { 'og:image': '/a.png' } },
    { player: 'https://player.vimeo.com/video/12?autoplay=1' },
  ],
  [{ url: 'https://vimeo.com/12' }, { kind: 'video', player: undefined }],
  [{ url: 'https://www.vimeo.com/12' }, { kind: 'webpage' }],
])('%j gives %j', (page, card) => {
  expect(cardOf(page)).toMatchObject(card)
})

// The separator pattern must not retry from each blank of the run. The cut to 500 comes after the
// split, so it can't shorten that work.
test('a headline of endless blanks is cut in good time', { timeout: 10_000 }, () => {
  expect(cardOf(withData({ '@type': 'Article', headline: `a${' '.repeat(199_000)}b` })).title).toHaveLength(500)
})

test('only a web page has a card', () => {
  expect(() => cardOf({ url: 'file:///etc/passwd' })).toThrow('网页链接需要使用 http 或 https')
})
