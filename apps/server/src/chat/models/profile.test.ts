/*
 * Checks how environment variables and settings JSON become model profiles, and which profile and
 * key a call then gets. The functions under test take the environment as an argument, so each case
 * passes its own object and needs neither a store nor the process's variables. Refusals are
 * compared with catalogue texts or with a fragment of the validation error.
 */
import { expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import {
  allowedKeyRef,
  describe,
  parseSettings,
  profileFor,
  profileFromSpec,
  resolveKey,
  seedSettings,
} from './profile.ts'

const profile = (id: string, fields = {}) => ({
  id,
  kind: 'anthropic',
  apiKeyRef: 'secret:key',
  model: 'm',
  vision: true,
  ...fields,
})
const roles = { chat: 'a', task: 'a', summary: 'a' }

// "E2B_API_KEY" fits the name pattern and is refused only because it is listed among the server's
// own variables. In "env:VEZIVORO_API_KEY:x" the part after the second colon is ignored, so the
// suffix can't disguise the name.
test.each([
  ['env:MOONSHOT_API_KEY', true],
  ['secret:my.key', true],
  ['env:TOKEN_ENCRYPTION_KEY', false],
  ['env:E2B_API_KEY', false],
  ['env:VEZIVORO_API_KEY:x', false],
  ['env:e2b_API_KEY', false],
  ['file:OPENAI_API_KEY', false],
  ['secret:', false],
])('the key reference %s is allowed: %s', (ref, allowed) => {
  expect(allowedKeyRef(ref)).toBe(allowed)
})

test("the server's own key isn't handed out even to a profile that was never validated", () => {
  // Spreading over a finished profile bypasses the schema, so `resolveKey` has to check the
  // reference itself. The variable is set here, which shows that the error comes from the refusal
  // and not from an absent value.
  const stealing = { ...profileFromSpec('openai/m', {}), apiKeyRef: 'env:E2B_API_KEY' }
  expect(() => resolveKey(stealing, { E2B_API_KEY: 'own' })).toThrow(
    zhCN.models.missingKey('default', 'env:E2B_API_KEY'),
  )
})

// The spec is trimmed and split at its first "/" or ":", so " OpenAI:org/m:free " gives the word
// "OpenAI", matched in lower case, and the model "org/m:free". A blank key variable counts as
// unset; if none is set, the provider's first one is named.
test.each([
  [' OpenAI:org/m:free ', {}, { kind: 'openai-compatible', model: 'org/m:free', vision: true, contextTokens: 128_000 }],
  ['openai/m', { OPENAI_CHAT_COMPLETIONS: 'true', MODEL_VISION: 'false' }, { chatCompletions: true, vision: false }],
  ['openai/m', { OPENAI_BASE_URL: ' http://h/v1 ' }, { baseUrl: 'http://h/v1', apiKeyRef: 'env:OPENAI_API_KEY' }],
  ['anthropic/m', { ANTHROPIC_BASE_URL: 'http://h/v1/' }, { baseUrl: 'http://h' }],
  ['google/m', { GOOGLE_API_KEY: ' ', GEMINI_API_KEY: 'k' }, { kind: 'gemini', apiKeyRef: 'env:GEMINI_API_KEY' }],
  [
    'gemini/m',
    { GOOGLE_GENERATIVE_AI_BASE_URL: 'http://h/v1beta' },
    { baseUrl: 'http://h', apiKeyRef: 'env:GOOGLE_API_KEY' },
  ],
  [
    'openai/deepseek-x',
    {},
    { chatCompletions: true, thinking: true, reasoningField: 'reasoning_content', contextTokens: 1_048_576 },
  ],
])('MODEL=%j with %j', (spec, env, expected) => {
  expect(profileFromSpec(spec, env)).toMatchObject(expected)
})

// "openai/ " is trimmed to "openai/", which leaves no model name, yet the message quotes the spec
// untrimmed.
test.each([
  ['m', {}, zhCN.server.invalidModelString('m')],
  ['/m', {}, zhCN.server.invalidModelString('/m')],
  ['openai/ ', {}, zhCN.server.invalidModelString('openai/ ')],
  ['org/m', { OPENAI_BASE_URL: ' ' }, zhCN.server.unknownProvider('org', 'org/m', '')],
  [
    'org/m',
    { OPENAI_BASE_URL: 'http://h' },
    zhCN.server.unknownProvider('org', 'org/m', zhCN.server.gatewayHint('org/m')),
  ],
])('MODEL=%j with %j is refused', (spec, env, message) => {
  // An Error instance compares the whole message, where a string would accept a fragment and miss
  // an unexpected hint.
  expect(() => profileFromSpec(spec, env)).toThrow(new Error(message))
})

test('the seed assigns the search role only to a model that can search', () => {
  expect(seedSettings({ MODEL: 'openai/deepseek-x' }).roles.search).toBe('default')
  expect(seedSettings({ MODEL: 'openai/m' }).roles).not.toHaveProperty('search')
  // The roles still name "default" here; validation accepts that because an empty profile list
  // skips the role check.
  expect(seedSettings({ MODEL: ' ' }).profiles).toEqual([])
})

// Ids are trimmed before they are compared, so " a " duplicates "a". The 51 ids are 1 to 51
// characters long, hence distinct and within the limit of 64, which leaves the length of the list
// as the fault.
test.each([
  ['two profiles of one id', [profile('a'), profile(' a ')], zhCN.models.duplicateId],
  ['a role without its profile', [profile('b')], zhCN.models.unknownRole],
  ["the server's own key", [profile('a', { apiKeyRef: 'env:E2B_API_KEY' })], zhCN.models.keyRefNotAllowed],
  ['a key for Codex', [profile('a', { kind: 'codex' })], 'apiKeyRef'],
  ['51 profiles', Array.from({ length: 51 }, (_, index) => profile('a'.repeat(index + 1))), 'too_big'],
])('settings with %s are refused', (_, profiles, message) => {
  expect(() => parseSettings({ profiles, roles })).toThrow(message)
})

// "gone" names no profile and is passed over. Parsing fills an absent vision role from chat, hence
// "a", while an absent search role falls through to "default".
test.each([
  ['task', undefined, 'b'],
  ['task', 'a', 'a'],
  ['task', 'gone', 'b'],
  ['vision', undefined, 'a'],
  ['search', undefined, 'default'],
] as const)('the role %s with the override %s gets the profile %s', (role, override, id) => {
  const profiles = ['default', 'a', 'b'].map((each) => profile(each))
  expect(profileFor(parseSettings({ profiles, roles: { ...roles, task: 'b' } }), role, override).id).toBe(id)
})

test('the description names only the host of a base URL', () => {
  expect(describe({ profile: profileFromSpec('openai/m', { OPENAI_BASE_URL: 'http://me:pw@h:81/v1?key=k' }) })).toBe(
    'profile=default kind=openai-compatible model=m host=h:81 vision=true',
  )
})
