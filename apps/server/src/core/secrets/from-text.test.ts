/*
 * Checks which credentials are picked out of typed sentences, Chinese and English. Each row gives
 * the fields asked for, the text and the fields expected back; a field that is left out there must
 * not be guessed. All rows run against the same two saved secrets of one owner.
 */
import { expect, test } from 'vitest'
import { emptySecrets } from '../../../test/secrets.ts'
import { credentialFieldsFromText } from './from-text.ts'
import { labelledReferenceTo, referenceTo } from './notation.ts'

test.each([
  [['env.AMAP_KEY'], '我的 amap_key 是 abc123。谢谢', { 'env.AMAP_KEY': 'abc123' }],
  [['user', 'pin', 'absent'], '{"user": "ann", pin：`42.5`} token=x', { user: 'ann', pin: '42.5' }],
  [['maps_ID'], 'the API key: abc.', { maps_ID: 'abc' }],
  [['maps_ID'], 'token=a, 密钥=b', {}],
  [['a(b'], 'a(b=c', { 'a(b': 'c' }],
  [['token'], `token: ${referenceTo('MCP_A')}`, { token: 'from-vault' }],
  [['token'], `token: ${labelledReferenceTo('MCP_A')}`, { token: 'from-vault' }],
  [['token'], `他写的是「token: ${referenceTo('MCP_A')}」`, { token: 'from-vault' }],
  [['token'], `token: ${referenceTo('MCP_GONE')}`, {}],
  [['token'], `token: ${referenceTo('mcp-oauth-1')}`, {}],
  [['key'], 'https://a.example/?key=<KEY> key: abc', { key: 'abc' }],
  [['amap_KEY'], '高德地图连不上了，key 是不是过期了？帮我重新连一下', {}],
  [['amap_KEY'], '高德的 key 是 expired 了吗？重连一下', {}],
  [['amap_KEY'], '密钥是 GitHub 上那个，帮我连', {}],
  [['env.NOTES_TOKEN'], '装一下 https://github.com/acme/notes，它要的 token 是什么？', {}],
  [['amap_KEY'], '高德的key是abc12345帮我连一下', { amap_KEY: 'abc12345' }],
  [['user', 'password'], 'password: "Hunter2?"', { password: 'Hunter2?' }],
  [['password'], 'password 是 Hunter2?', { password: 'Hunter2' }],
  [['key'], 'key 是 3 月那次给的', {}],
  [['amap_KEY'], 'key 是 master key 吗', {}],
  [['amap_KEY'], 'API_KEY=您申请的key', {}],
  [['amap_KEY'], '密钥是：sk-1', { amap_KEY: 'sk-1' }],
  [['amap_KEY'], 'token 为“ghp_1”', { amap_KEY: 'ghp_1' }],
  [['amap_KEY'], '密钥：「tvly」', { amap_KEY: 'tvly' }],
  [['amap_KEY'], 'key 是 deepseek 官网申请的', {}],
  [['amap_KEY'], 'key 是 DeepSeek 官网的', {}],
  [['amap_KEY'], 'key 是 ann@163.com 那个账号的', {}],
  [['amap_KEY'], 'token 是 read-only 的吗', {}],
  [['env.NOTES_DIR'], 'NOTES_DIR=/Users/ann/我的笔记', { 'env.NOTES_DIR': '/Users/ann/我的笔记' }],
  [['amap_KEY'], '高德的 API key: YOUR_API_KEY', {}],
  [['amap_KEY'], 'key: sk-xxxxxxxx，换成 key: sk-1', { amap_KEY: 'sk-1' }],
  [['amap_KEY'], '旧 key：abc12345 作废了，新 key：def67890', {}],
  [['env.AMAP_KEY'], 'AMAP_KEY=abc12345 作废了，AMAP_KEY=def67890', {}],
  [['amap_KEY'], 'amap_key: abc12345（再发一遍：amap_key: abc12345）', { amap_KEY: 'abc12345' }],
  [['API_KEY', 'GITHUB_TOKEN'], 'API_KEY=abc GITHUB_TOKEN=ghp_1', { API_KEY: 'abc', GITHUB_TOKEN: 'ghp_1' }],
  [['API_KEY', 'GITHUB_TOKEN'], 'GITHUB_TOKEN=ghp_1', { GITHUB_TOKEN: 'ghp_1' }],
  [['API_KEY'], 'API_KEY=abc SECRET_KEY=def', { API_KEY: 'abc' }],
])('%j in %j', async (fields, text, expected) => {
  const { secrets } = await emptySecrets()
  await secrets.set('ann', 'MCP_A', 'from-vault')
  // Saved under an internal name, so that its row comes back empty because of the name. `MCP_GONE`
  // comes back empty because nothing is saved under it.
  await secrets.set('ann', 'mcp-oauth-1', 'of the server itself')
  expect(await credentialFieldsFromText(secrets, 'ann', fields, text)).toEqual(expected)
})
