/*
 * Checks what `pageLimits` reads from a page's text: the addresses that won't load, the abilities
 * it uses, and the time it takes on hostile repetition.
 */
import { expect, test } from 'vitest'
import { pageLimits } from './page-limits.ts'

// Order counts, as `toEqual` compares arrays. In the second page `src="` is followed by a piece of
// script, so the names come from the quoted list instead. The last two pages name files and
// addresses without loading them.
test.each([
  ['<img src="photos/a.jpg"><img src=b.png><img src="data:image/png,">', ['photos/a.jpg', 'b.png']],
  [`<script>const all = ['1.jpg', '2.jpg']; all.map((one) => '<img src="' + one + '">')</script>`, ['1.jpg', '2.jpg']],
  ['<script src="https://cdn.example/chart.js?key=a"></script>', ['https://cdn.example/chart.js']],
  ['<link rel="stylesheet" href="a.css"><link rel="icon" href="b.ico">', ['a.css']],
  [
    '<style>@import url("https://a.example/b.css"); p { background: url(c.jpg) }</style>',
    ['https://a.example/b.css', 'c.jpg'],
  ],
  [
    '<script type="importmap">{"imports":{"three":"https://a.example/three.js"}}</script>',
    ['https://a.example/three.js'],
  ],
  ['<script type="module">import React from "https://a.example/react"</script>', ['https://a.example/react']],
  ['<input type="file" accept=".jpg,.png"><svg><rect fill="url(#a)"/></svg><p title="logo.png">', []],
  [`<script>link.download = 'a.png'; new URL('https://a.example'); input.accept = '.png'</script>`, []],
])('of %s isn’t loaded: %j', (page, notLoaded) => expect(pageLimits(page).notLoaded).toEqual(notLoaded))

test.each([
  [`<script>link.download = 'a.csv'</script>`, ['downloads']],
  ['<a download="a.csv" href="data:,">', ['downloads']],
  ['<button onclick="window.print()">', ['prints']],
  ['<script>const ticks = JSON.parse(localStorage.ticks)</script>', ['keeps']],
  ['<script>const rates = await (await fetch(api)).json()</script>', ['fetches']],
  [`<script>const request = new XMLHttpRequest()</script>`, ['fetches']],
  ['<script>orders.fetch(1); prefetch(2)</script>', []],
  ['<p>localStorage、fetch(url) 和 print() 的用法</p>', []],
])('%s uses %j', (page, used) => {
  // `notLoaded` is taken out first, since even an empty array is truthy and would count as a use.
  const { notLoaded, ...uses } = pageLimits(page)
  expect(Object.entries(uses).flatMap(([name, isUsed]) => (isUsed ? [name] : []))).toEqual(used)
})

test('a large page takes no time, whatever it repeats', { timeout: 60_000 }, () => {
  const starts = ['', '<script>', '<a', '<link stylesheet']
  const pieces = [
    '<script importmap',
    'importmap',
    ' src',
    'url(',
    'import ',
    '"imports"{',
    'download ',
    ' ona="',
    '"a.png',
    ' ',
  ]
  // Each of the 40 pages has about a million characters, enough for a pattern that backtracks
  // quadratically to run past the timeout.
  for (const start of starts) for (const piece of pieces) pageLimits(start + piece.repeat(1e6 / piece.length))
})
