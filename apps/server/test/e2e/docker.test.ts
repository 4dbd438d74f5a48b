import { createSamplePdf } from '@assistant/integrations/pdf'
import { expect, test } from 'vitest'
import type { ComputerSnapshot } from '#computer/service/service.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { docker, lacksEngine, newDeployment } from '../docker.ts'
import type { Answer } from '../provider.ts'
import { calling, model, newInstallation, SCENARIO, startAndSignIn } from './user.ts'

test.skipIf(lacksEngine())(
  'an agent works in its container, whose workspace outlasts a timeout',
  SCENARIO,
  async () => {
    const { config, container } = newDeployment()
    const answers: Answer[] = []
    const provider = await model(() => answers.shift() ?? '好了')
    const user = await startAndSignIn(
      await newInstallation({
        ...provider.env,
        MEMORY_EXTRACTION: 'false',
        COMPUTER_PROVIDER: 'docker',
        COMPUTER_ENABLED: 'true',
        COMPUTER_IMAGE: config.computerImage,
        COMPUTER_DEPLOYMENT_ID: config.computerDeploymentId,
        DOCKER_HOST: process.env.DOCKER_HOST,
      }),
    )
    const page = user.page('container')
    const using = async (tool: string, args: object = {}) => {
      answers.push(calling(tool, args))
      expect(await page.say('继续')).toBe('finished')
      return page.resultOf(tool)
    }
    const running = (command: string, timeoutSeconds?: number) =>
      using('run_computer_command', { command, operationId: command, timeoutSeconds })

    const pdf = await createSamplePdf()
    const form = new FormData()
    form.set('file', new File([pdf], 'form.pdf'))
    const { id: fileId } = await user.call<{ id: string }>('POST', '/files', form)

    expect(await running('true')).toEqual({ error: zhCN.computerErrors.notStarted })
    expect(await using('start_computer')).toMatchObject({ status: 'running', network: 'disabled' })
    const importing = (path: string) => using('import_computer_pdf', { fileId, path })
    await importing('/workspace/in.pdf')
    expect(await running('cp in.pdf out.pdf && wc -c <out.pdf')).toMatchObject({ stdout: `${pdf.length}\n` })
    await running('echo mine >out.txt')
    expect(await importing('/workspace/out.txt')).toHaveProperty('error')
    expect(await running('cat out.txt')).toMatchObject({ stdout: 'mine\n' })

    expect(await running('setsid sleep 600 & sleep 600', 1)).toMatchObject({ status: 'timed_out' })
    expect(docker('inspect', '--format={{.State.Running}}', container)).toBe('false')
    expect((await user.call<ComputerSnapshot>('GET', '/computer')).status).toBe('stopped')

    await using('start_computer')
    expect(await using('export_computer_pdf', { path: '/workspace/out.pdf' })).toMatchObject({
      name: 'out.pdf',
      size: pdf.length,
    })
    expect(await using('stop_computer')).toMatchObject({ status: 'stopped' })
    await user.stopServer()
  },
)
