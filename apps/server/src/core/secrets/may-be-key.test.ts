/*
 * Pins down, from both sides, what `mayBeKey` accepts, with many values that differ little from
 * one in the other list.
 */
import { expect, test } from 'vitest'
import { mayBeKey } from './may-be-key.ts'

test.each([
  'postgres',
  '咖啡 价格',
  '北京墨萤科技有限公司',
  'xiaohongshu.com',
  '.xiaohongshu.com',
  'https://api.deepseek.com',
  'https://api.deepseek.com/v1/chat',
  'http://192.168.1.20:8080',
  'wang.zong88@163.com',
  '13800138000',
  '+86 138 0013 8000',
  '19900101',
  '1990-1-1',
  '********',
  '~/Documents/notes',
  '/Users/ann/notes',
  '/etc/hosts',
  'D:\\nas\\notes',
  `sk-${'a1'.repeat(5_000)}`,
])('%.40s is no key', (value) => {
  expect(mayBeKey(value)).toBe(false)
})

// "48213907" has just the eight characters required and, unlike "19900101", is no date. The first
// webhook address passes for its run of 16 or more characters, the second for its "?".
test.each([
  'redis://:pw@db.example.com',
  '1f0c2d3e.aBcDeFgHiJkLmNoP',
  '48213907',
  '/x7Gk2+pQ9==',
  'Hunter2?',
  'abcdefghijklmnop',
  'https://open.feishu.cn/open-apis/bot/v2/hook/0f1e2d3c-4b5a-6978-8796-a5b4c3d2e1f0',
  'https://qyapi.weixin.qq.com/cgi-bin/webhook/send?key=abc',
  'https://ann:pw@db.example.com',
  '昵称=小王; session=1f0c2d3e4b5a6978',
])('%s may be one', (value) => {
  expect(mayBeKey(value)).toBe(true)
})
