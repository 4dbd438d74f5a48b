import { afterEach, describe, expect, it, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { emptyStore } from '../../../test/database.ts'
import { SettingsModelResolver } from '../models/registry.ts'
import { agentConfigured, chatSetupProblem } from './setup.ts'

const { chatSetup } = zhCN.server

describe('the chat set-up check', () => {
  afterEach(() => vi.unstubAllEnvs())

  it.each([
    [{ agentBackend: 'sample' }, '', undefined],
    [{ agentBackend: 'agui', agentUrl: 'http://127.0.0.1:9/agent' }, '', undefined],
    [{ agentBackend: 'agui', model: 'google/g' }, 'a-key', chatSetup],
    [{ agentBackend: 'model', model: 'google/g' }, 'a-key', undefined],
    [{ agentBackend: 'model', model: 'google/g' }, '', chatSetup],
    [{ agentBackend: 'model' }, 'a-key', chatSetup],
  ] as const)('without a resolver: %j with the key "%s"', async (config, key, problem) => {
    vi.stubEnv('OPENAI_API_KEY', '').stubEnv('ANTHROPIC_API_KEY', '').stubEnv('GOOGLE_API_KEY', key)
    expect(await chatSetupProblem(config)).toBe(problem)
  })

  it.each([
    [{}, zhCN.models.notConfigured],
    [{ MODEL: 'openai/m' }, zhCN.models.missingKey('default', 'env:OPENAI_API_KEY')],
    [{ MODEL: 'openai/m', OPENAI_API_KEY: 'a-key-for-the-check' }, undefined],
  ])("tells the resolver's own reason: %j", async (env, problem) => {
    const models = new SettingsModelResolver({ store: await emptyStore(), env: () => env })
    expect(await chatSetupProblem({ agentBackend: 'model' }, models, 'ann')).toBe(problem)
    expect(await agentConfigured({ agentBackend: 'model' }, models, 'ann')).toBe(problem === undefined)
  })
})
