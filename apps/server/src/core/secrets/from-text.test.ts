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
  [['token'], `token: ${referenceTo('MCP_GONE')}`, {}],
])('%j in %j', async (fields, text, expected) => {
  const { secrets } = await emptySecrets()
  await secrets.set('ann', 'MCP_A', 'from-vault')
  expect(await credentialFieldsFromText(secrets, 'ann', fields, text)).toEqual(expected)
})
