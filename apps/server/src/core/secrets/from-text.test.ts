import { expect, test } from 'vitest'
import { emptySecrets } from '../../../test/secrets.ts'
import { credentialFieldsFromText } from './from-text.ts'
import { labelledReferenceTo, referenceTo } from './notation.ts'

test.each([
  [['env.AMAP_KEY'], '我的 amap_key 是 abc123。谢谢', { 'env.AMAP_KEY': 'abc123' }],
  [['user', 'pin', 'absent'], '{"user": "ann", pin：`42.5`} token=x', { user: 'ann', pin: '42.5' }],
  [['maps_ID'], 'the API key: abc.', { maps_ID: 'abc' }],
  [['maps_ID'], 'token=a, 密钥为b', {}],
  [['a(b'], 'a(b=c', { 'a(b': 'c' }],
  [['token'], `token: ${referenceTo('MCP_A')}`, { token: 'from-vault' }],
  [['token'], `token: ${labelledReferenceTo('MCP_A')}`, { token: 'from-vault' }],
  [['token'], `他写的是「token: ${referenceTo('MCP_A')}」`, { token: 'from-vault' }],
  [['token'], `token: ${referenceTo('MCP_GONE')}`, {}],
  [['token'], `token: ${referenceTo('mcp-oauth-1')}`, {}],
  [['key'], 'https://a.example/?key=<KEY> key: abc', { key: 'abc' }],
])('%j in %j', async (fields, text, expected) => {
  const { secrets } = await emptySecrets()
  await secrets.set('ann', 'MCP_A', 'from-vault')
  await secrets.set('ann', 'mcp-oauth-1', 'of the server itself')
  expect(await credentialFieldsFromText(secrets, 'ann', fields, text)).toEqual(expected)
})
