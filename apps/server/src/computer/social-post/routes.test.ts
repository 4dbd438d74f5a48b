import { expect, test, vi } from 'vitest'
import { z } from 'zod'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { mountRoutes } from '../../../test/routes.ts'
import type { PostWithMedia } from './media-links.ts'
import { type CardReaders, socialPostRoutes } from './routes.ts'

const auth = { sign: (owner: string, path: string) => `${path}?owner=${owner}` }
const mediaFetch = async () => new Response()
const bare: PostWithMedia = { kind: 'post', url: 'https://social.example/ann/1?from=share', author: {}, images: [] }

function link(url: string, owner = 'ann') {
  const resource = Buffer.from(JSON.stringify({ url, referer: 'https://social.example/' })).toString('base64url')
  return `/api/social-post/media/${resource}?owner=${owner}`
}

function setUp(post = bare) {
  const readers = {
    readSocialPost: vi.fn(async () => post),
    completeXPost: async (card) => ({ ...card, images: ['completed'] }),
    readSocialPostMedia: vi.fn(async () => new Response('bytes', { status: 206 })),
    browserPostSample: (source) => ({ ...post, images: [source] }),
    browserPageMetadataSchema: z.object({ social: z.boolean() }),
    websiteCardFromBrowser: ({ social }) => (social ? post : { kind: 'article' as const, image: 'cover' }),
    webCardBrowserSample: { title: 'Sample' },
  } satisfies CardReaders<{ social: boolean }, PostWithMedia>
  const routes = socialPostRoutes({ auth, readers, mediaFetch })
  return { readers, routes, ...mountRoutes('/api', routes, 'ann') }
}

test('each reader of a cached post gets links of their own', async () => {
  const withMedia = (media: (url: string) => string) => ({
    ...bare,
    text: 'Look',
    author: { name: 'Ann', avatar: media('avatar'), affiliate: { name: 'Club', avatar: media('badge') } },
    images: [media('one???'), media('two')],
    video: { url: media('file'), poster: media('poster') },
  })
  const { readers, routes } = setUp(withMedia((url) => url))
  for (const owner of ['ann', 'bo']) {
    const { body } = await mountRoutes('/api', routes, owner).call('POST', '/api/social-post/read', { url: bare.url })
    expect(body).toEqual(withMedia((url) => link(url, owner)))
  }
  expect(readers.readSocialPost.mock.calls).toEqual([[bare.url, mediaFetch]])
})

test("a player's page and an empty poster stay as they are", async () => {
  const post = { ...bare, video: { kind: 'embed', url: 'https://player.example/1', poster: '' } }
  expect((await setUp(post).call('POST', '/api/social-post/read', { url: bare.url })).body).toEqual(post)
})

test.each([
  ['', true, { ...bare, images: [link('completed')] }],
  ['?quick=1', true, { ...bare, images: [link('seen')] }],
  ['', false, { kind: 'article', image: 'cover' }],
])('the card of a reported page%s, social: %s', async (query, social, card) => {
  const { call } = setUp({ ...bare, images: ['seen'] })
  expect((await call('POST', `/api/web-card/from-browser${query}`, { social })).body).toEqual(card)
})

test('samples are served, those of posts with signed links', async () => {
  const { call } = setUp()
  expect((await call('GET', '/api/web-card/browser-sample')).body).toEqual({ title: 'Sample' })
  expect((await call('GET', '/api/social-post/browser-sample/douyin')).body).toMatchObject({ images: [link('douyin')] })
})

test('a media request keeps its range and its signal', async () => {
  const { app, readers } = setUp()
  const request = new Request('http://localhost/api/social-post/media/abc', { headers: { Range: 'bytes=0-4' } })
  const response = await app.request(request)
  expect([response.status, await response.text()]).toEqual([206, 'bytes'])
  expect(readers.readSocialPostMedia.mock.calls).toEqual([['abc', 'bytes=0-4', request.signal, mediaFetch]])
})

test.each([
  ['POST', '/api/social-post/read', { url: 'nowhere' }],
  ['POST', '/api/web-card/from-browser', {}],
  ['GET', '/api/social-post/browser-sample/elsewhere', undefined],
])('%s %s refuses what does not fit', async (method, path, body) => {
  expect((await setUp().call(method, path, body)).status).toBe(422)
})

test('without readers nothing is set up', async () => {
  const { call } = mountRoutes('/api', socialPostRoutes({ auth }))
  const notSetUp = { status: 503, body: { error: zhCN.server.notSetUp } }
  expect(await call('POST', '/api/social-post/read', { url: bare.url })).toMatchObject(notSetUp)
  expect(await call('GET', '/api/web-card/browser-sample')).toMatchObject(notSetUp)
})
