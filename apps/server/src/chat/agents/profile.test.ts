/*
 * Checks the profile schemas and the identity block on literal values alone, with neither store
 * nor registry.
 */
import { describe, expect, it } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { agentInputSchema, agentPatchSchema, defaultAgentProfile, renderRoster } from './profile.ts'

describe('the schemas', () => {
  it('fill in what a new agent leaves out, but not what a patch leaves out', () => {
    const empty = { description: '', persona: '', look: {}, modelRoleOverrides: {} }
    // U+E0041 is an invisible tag character: the name comes out without it and without its outer
    // spaces.
    expect(agentInputSchema.parse({ name: ' 小\u{E0041}林 ' })).toEqual({ name: '小林', ...empty })
    // `toStrictEqual` also fails on a key that is present but undefined, which `toEqual` would let
    // pass.
    expect(agentPatchSchema.parse({ unread: false })).toStrictEqual({ unread: false })
  })

  // The look counts as JSON: 4096 letters and 14 characters around them make 4110, over the limit
  // of 4096.
  it.each([
    ['a blank name', { name: '  ' }],
    ['a look that is too large', { look: { picture: 'x'.repeat(4096) } }],
    ['an unknown role', { modelRoleOverrides: { poet: 'p1' } }],
    ['a member that no patch may change', { id: 'other' }],
  ])('refuse %s', (_, patch) => {
    expect(agentPatchSchema.safeParse(patch).success).toBe(false)
  })
})

describe('the identity block', () => {
  const { rosterSelf, identity, persona } = zhCN.agents

  // An empty description leaves out its colon too, and an empty persona its heading.
  it.each([
    [{ description: '', persona: '' }, ['- 小林 (id a1)', identity]],
    [{ description: '管账', persona: '少说话' }, ['- 小林 (id a1): 管账', identity, persona, '少说话']],
  ])('of %j', (more, lines) => {
    const agent = { ...defaultAgentProfile(), id: 'a1', name: '小林', ...more }
    expect(renderRoster(agent).split('\n')).toEqual([rosterSelf('小林'), ...lines])
  })
})
