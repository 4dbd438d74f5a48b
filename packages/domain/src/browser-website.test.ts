/*
 * Checks how a page's metadata is dug out of a browser tool's result. The first table wraps the
 * same page in each accepted form; the second holds results that must yield undefined instead of
 * an error.
 */
import { expect, test } from 'vitest'
import { browserWebsitePage } from './browser-website.ts'

const url = 'https://a.example/page'
/**
 * The schema has no `extra`, so it is dropped from the expected page, while the absent fields come
 * back as their defaults.
 */
const websitePage = { url, title: 'A page', extra: 1 }
const line = JSON.stringify({ url, websitePage })

test.each([
  ['a text', `${line}\nA note for the model`],
  ['an object that names its page apart', { url: 'elsewhere', page: { url }, websitePage }],
  ['content parts', [{ type: 'image' }, { type: 'text', content: `${line}\nmore` }]],
  ['content parts as text', JSON.stringify([{ type: 'text', text: line }])],
])('the page is found in %s', (_form, result) => {
  expect(browserWebsitePage(result)).toEqual({
    url,
    title: 'A page',
    hasArticle: false,
    meta: {},
    jsonLd: [],
    readAt: '',
  })
})

// In the second row the outer address matches, but a `page` that is there takes precedence, and
// its address is undefined.
test.each([
  ['of another address', { url: `${url}/`, websitePage }],
  ['of another page', { url, page: {}, websitePage }],
  ['that is not on the web', { url: 'chrome://newtab', websitePage: { url: 'chrome://newtab', title: 'New' } }],
  ['without any name', { url, websitePage: { url, title: ' ' } }],
  ['beyond the limits', { url, websitePage: { url, title: 'a'.repeat(2001) } }],
  ['that is no JSON', 'Opened.'],
  ['of broken parts', [null]],
])('a result %s has no page', (_why, result) => {
  expect(browserWebsitePage(result)).toBeUndefined()
})
