/*
 * Checks which pairs of backend settings and environment keep chat from starting, and that
 * `agentConfigured` agrees with the problem text in each row.
 */
import { expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { emptyStore } from '../../../test/database.ts'
import { testModels } from '../../../test/models.ts'
import { agentConfigured, chatSetupProblem } from './setup.ts'

/**
 * `MODEL` alone isn't enough: the row without the key expects a message that names OPENAI_API_KEY.
 */
const READY = { MODEL: 'openai/m', OPENAI_API_KEY: 'a-key-for-the-check' }

// The agui row without a URL gets `READY`, so a usable model can't stand in for it.
test.each([
  [{ agentBackend: 'sample' }, {}, undefined],
  [{ agentBackend: 'agui', agentUrl: 'http://127.0.0.1:9/agent' }, {}, undefined],
  [{ agentBackend: 'agui' }, READY, zhCN.server.chatSetup],
  [{ agentBackend: 'model' }, {}, zhCN.models.notConfigured],
  [{ agentBackend: 'model' }, { MODEL: 'openai/m' }, zhCN.models.missingKey('default', 'env:OPENAI_API_KEY')],
  [{ agentBackend: 'model' }, READY, undefined],
] as const)('what keeps %j from chatting in the environment %j', async (config, env, problem) => {
  const models = testModels(await emptyStore(), env)
  expect(await chatSetupProblem(config, models, 'ann')).toBe(problem)
  expect(await agentConfigured(config, models, 'ann')).toBe(problem === undefined)
})
