/*
 * Checks how standsIn tells a sign-in page or a check for robots from a page that should go on
 * being watched. The first two tables vary the addresses, and the third varies the title.
 */
import { expect, test } from 'vitest'
import { standsIn } from './stand-in.ts'

// The last row nests its return address: `to` decodes to a /go address whose own `url` is /x,
// which is the second level that returnsTo looks into.
test.each([
  ['https://docs.example/d/1', 'https://accounts.example/v3/signin?continue=https%3A%2F%2Fdocs.example%2Fd%2F1&hl=zh'],
  ['https://www.shop.example/a?x=1', 'https://passport.shop.example/new?ReturnUrl=http://shop.example/a?x=1&y=2'],
  ['https://app.example/orders', 'https://app.example/#/login?redirect=%2Forders'],
  ['https://site.example/', 'https://site.example/sign_in?return=/'],
  ['https://site.example/account/orders', 'https://site.example/account/login?next=/account/orders'],
  ['https://in.example/x', 'https://in.example/authwall?to=https%3A%2F%2Fin.example%2Fgo%3Furl%3D%252Fx'],
])('%s was asked for, and %s wants a sign-in', (watched, url) => {
  expect(standsIn({ url, title: '' }, watched)).toBe(true)
})

// A return address and a new sign-in word are both needed. "passport" is in both addresses of the
// second row, so it isn't new, and the last row has "account" but nothing that leads back.
test.each([
  ['a waiting room', 'https://shop.example/sale', 'https://queue.example/?t=https%3A%2F%2Fshop.example%2Fsale'],
  ['one of an office for passports', 'https://passports.example/dates', 'https://passports.example/queue?to=/dates'],
  ['one of a café', 'https://espresso.example/sale', 'https://wait.espresso.example/?to=https://espresso.example/sale'],
  ['an author', 'https://books.example/5', 'https://books.example/author/9?from=/books/5&back=/5'],
  ['a watched sign-in page', 'https://shop.example/login', 'https://shop.example/login?next=/login'],
  ['a page that has moved', 'https://shop.example/old', 'https://shop.example/account-offers?from=mail'],
])('%s goes on being watched', (_, watched, url) => {
  expect(standsIn({ url, title: '' }, watched)).toBe(false)
})

test.each([
  ['Just a moment...', true],
  ['请稍候…', true],
  ['人机验证', true],
  ['403 Forbidden', false],
  ['安全验证码服务 - 价格', false],
])('a page called %s is a check for robots: %j', (title, isCheck) => {
  // The same address is shown and watched, which rules out a sign-in page and leaves the title to
  // decide.
  const url = 'https://shop.example/'
  expect(standsIn({ url, title }, url)).toBe(isCheck)
})
