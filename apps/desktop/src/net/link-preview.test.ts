/*
 * Tests previews at three levels: parsePreview on the text of a page, isReturnAddressRedirect on
 * pairs of addresses, and createLinkPreview over a small web made of a table. That web notes each
 * address it is asked for, so a test can tell an answer from the cache from a new request.
 */
import { expect, test } from 'vitest'
import { createLinkPreview } from './link-preview.ts'
import { parsePreview } from './preview-page.ts'
import { isReturnAddressRedirect } from './return-address.ts'

/**
 * Gives a function and not a Response, since a body can be read only once and an address may be
 * asked for again.
 */
const html =
  (body: string | Uint8Array<ArrayBuffer>, type = 'text/html') =>
  () =>
    new Response(body, { headers: { 'content-type': type } })
const picture = (src: string) => html(`<title>T</title><meta property="og:image" content="${src}">`)
const redirect = (location: string) => () => new Response(null, { status: 302, headers: { location } })
const status = (code: number) => () => new Response('<title>Error</title>', { status: code })

function web(pages: Record<string, () => Response>) {
  const asked: string[] = []
  const preview = createLinkPreview(async (url, init) => {
    // The preview follows redirects itself, hop by hop, so that it can check each address before
    // asking for it.
    expect(init?.redirect).toBe('manual')
    asked.push(String(url))
    // An address that the table doesn't have is a missing page.
    return (pages[String(url)] ?? status(404))()
  })
  return { preview, asked }
}

// An empty og:title hides a later one, and the title element steps in. A picture or icon without
// https is dropped, and the icon falls back to /favicon.ico. Of plain icons the first counts, but
// an apple-touch-icon goes before them, and of several the last usable one: /2 here, as data: is
// none.
test.for<[string, object]>([
  [`<TITLE lang=en>A &AMP;\n B&#x4e2d;&#25991;&nbsp;&copy;</title>`, { title: 'A & B中文 &copy;' }],
  [`<meta name=twitter:title content=second><meta content='a > b' PROPERTY="OG:title">`, { title: 'a > b' }],
  [`<meta property="og:title" content=""><meta property="og:title" content="late"><title>T</title>`, { title: 'T' }],
  [`<title>${'长'.repeat(300)}</title>`, { title: '长'.repeat(200) }],
  ['<meta property="og:image" content="a.png?x=1&amp;y=2">', { image: 'https://site.test/post/a.png?x=1&y=2' }],
  ['<meta property="og:image" content="http://site.test/a.png">', { image: undefined }],
  ['<link rel=icon href="http://site.test/i">', { icon: 'https://site.test/favicon.ico' }],
  ['<link rel="shortcut ICON" href=/1><link rel=icon href=/2>', { icon: 'https://site.test/1' }],
  ['<link rel=icon href=/1><link rel=apple-touch-icon href=/2>', { icon: 'https://site.test/2' }],
  [
    ['/1', '/2', 'data:,'].map((href) => `<link rel=apple-touch-icon href=${href}>`).join(''),
    { icon: 'https://site.test/2' },
  ],
])('reads a page (%#)', ([page, expected]) => {
  expect(parsePreview(page, 'https://site.test/post/1')).toMatchObject(expected)
})

// Each piece opens something that is never closed, or nearly matches. A scanner that ran on to the
// end from every such start would need quadratic time.
test.for(['<meta ', 'a', ' ', '<title', '<title>', '<meta a="', "a='", '&#', '&a'])(
  '%j over and over is read at once',
  (piece) => {
    // About 512 KB, the most that is read of a page: '<meta ' has six characters and is repeated
    // 87,381 times.
    const filler = piece.repeat(524_288 / piece.length)
    const start = process.cpuUsage()
    for (const page of [filler, `<meta a${filler}`, `<title>${filler}</title>`])
      parsePreview(page, 'https://site.test/')
    // Processor time, which a busy machine doesn't stretch. A quadratic scan takes twenty seconds.
    expect(process.cpuUsage(start).user / 1000).toBeLessThan(3000)
  },
)

// Each relative link is resolved against an address of some 16,000 characters, just under the
// limit for a redirect, so doing that for all 15,000 icons would be slow. In the host name,
// Unicode normalisation has to move the second run of marks before the first.
test.for([
  ['icons', '<link rel=apple-touch-icon href=#>'.repeat(15_000)],
  ['icons that lead nowhere', '<link rel=icon href=//[>'.repeat(21_000)],
  ['a host name', `<meta name=og:image content=//a${'\u0301'.repeat(120_000)}${'\u0316'.repeat(120_000)}>`],
] as const)('a page full of %s is read at once, however long its address', ([, page]) => {
  const start = process.cpuUsage()
  parsePreview(page, `https://site.test/${'a/./'.repeat(4000)}`)
  // The usage comes in microseconds, so the limit is one second.
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(1000)
})

// The return address may be encoded twice, lack its scheme or the query, write a space as a plus,
// or carry more parameters. It doesn't count with a longer path, another host or no host, when the
// request had the same parameter already, or when the request was for the front page.
test.for([
  ['/文章?q=a b', 'next=https%253A%252F%252Fsite.test%252F%25E6%2596%2587%25E7%25AB%25A0', true],
  ['/a b', 'next=site.test/a+b', true],
  ['/post/1', 'next=%FF%2Fsite.test%2Fpost%2F1%3Ffrom%3Dx', true],
  ['/post/1', 'next=https://site.test/post/12', false],
  ['/post/1', 'next=https://my-site.test/post/1', false],
  ['/post/1', 'next=/post/1', false],
  ['/post/1?ref=site.test/post/1', 'ref=site.test%2Fpost%2F1', false],
  ['/', 'next=https://site.test/', false],
] as const)('%s, redirected to a page with %s, is to come back: %s', ([path, query, expected]) => {
  const [requested, final] = [new URL(path, 'https://site.test'), new URL(`https://login.test/?${query}`)]
  expect(isReturnAddressRedirect(requested, final)).toBe(expected)
})

test("follows a short link, and drops the site's own picture", async () => {
  const { preview, asked } = web({
    'https://s.test/1': redirect('https://site.test/post/1'),
    'https://site.test/post/1': picture('own.png'),
    'https://site.test/post/2': picture('/logo.png'),
    'https://site.test/': picture('/logo.png'),
  })
  // Both previews need the front page at the same time. Only one request goes out, because the
  // cache holds the promise and not the finished answer.
  const [own, generic] = await Promise.all([preview('https://s.test/1'), preview('https://site.test/post/2')])
  expect(own).toMatchObject({ url: 'https://site.test/post/1', image: 'https://site.test/post/own.png' })
  expect(generic).toMatchObject({ title: 'T', image: undefined })
  expect(asked.filter((url) => url === 'https://site.test/')).toHaveLength(1)
})

// An answer that is final is cached, so the second call costs nothing: the sign-in page takes two
// requests for its two hops, the missing page one. A failure that may pass isn't kept and costs
// the same again. The redirect to itself is followed 20 times, which makes 21 requests for each
// call and 42 in all.
test.for<[string, () => Response, number]>([
  ['a sign-in page', redirect('/login?next=https://site.test/a'), 2],
  ['a missing page', status(404), 1],
  ['a picture', html('<title>T</title>', 'image/png'), 1],
  ['a broken server', status(500), 2],
  ['too many requests', status(429), 2],
  ['a character that is none', html('<title>&#x110000;</title>'), 2],
  ['a redirect to a file', redirect('file:///etc/passwd'), 2],
  ['a redirect to an endless address', redirect(`/b?${'a=1&'.repeat(50_000)}`), 2],
  ['a redirect to itself', redirect('/a'), 42],
])('%s has no title, and costs so many requests when asked for twice', async ([, answer, requests]) => {
  const { preview, asked } = web({ 'https://site.test/a': answer })
  const untitled = { url: 'https://site.test/a', title: '', site: '' }
  expect([await preview(untitled.url), await preview(untitled.url)]).toEqual([untitled, untitled])
  expect(asked).toHaveLength(requests)
})

test("a picture that couldn't be compared is kept, and compared the next time", async () => {
  // With the front page out of order the picture can't be judged, so neither outcome stays in the
  // cache and the second call asks for both pages again.
  const pages = { 'https://site.test/a': picture('/logo.png'), 'https://site.test/': status(503) }
  const { preview } = web(pages)
  expect((await preview('https://site.test/a')).image).toBe('https://site.test/logo.png')
  pages['https://site.test/'] = picture('/logo.png')
  expect((await preview('https://site.test/a')).image).toBeUndefined()
})

// The same character in GBK and in UTF-8 bytes. The header goes before the meta element, and an
// unknown charset falls back to UTF-8.
test.for([
  ['text/html', '<meta charset="gbk"><title>\xd6\xd0</title>'],
  ['text/html; charset=GBK', '<meta charset="utf-8"><title>\xd6\xd0</title>'],
  ['text/html; charset=klingon', '<title>\xe4\xb8\xad</title>'],
] as const)('decodes %s', async ([type, bytes]) => {
  // Latin-1 turns each character into the one byte of the same value.
  const { preview } = web({ 'https://site.test/': html(Buffer.from(bytes, 'latin1'), type) })
  expect((await preview('https://site.test/')).title).toBe('中')
})

test('keeps two hundred answers, and only of the web', async () => {
  const { preview, asked } = web({})
  // These are 201 pages, one more than the cache holds, so the last pushes out page 0. Page 1 is
  // still known afterwards, and only page 0 is asked for again.
  for (let page = 0; page <= 200; page++) await preview(`https://site.test/${page}`)
  await preview('https://site.test/1')
  await preview('https://site.test/0')
  await expect(preview('file:///etc/passwd')).rejects.toThrow('只支持 http(s) 网址')
  expect(asked.slice(201)).toEqual(['https://site.test/0'])
})
