/*
 * Starts a server over a temporary home folder laid out like a Mac's, lets a scripted model call
 * the computer tools, and checks both the tools' answers and what is left on disk. `mac` builds
 * the setup; each test queues the model's answers before it makes the user speak, because the
 * provider takes them in order. The first test covers files, protected paths and an approved
 * command. The second starts the server again with the same `options`, so that runs and turns left
 * by a stop or a kill are found again.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { createSamplePdf } from '@assistant/integrations/pdf'
import { expect, test } from 'vitest'
import type { ActionRecord } from '#chat/actions/types.ts'
import type { CommandRun } from '#computer/host/runs.ts'
import type { ComputerSnapshot } from '#computer/service/service.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { macHome, onMac } from '../mac/index.ts'
import { workbook } from '../office.ts'
import { lacks } from '../programs.ts'
import type { Answer } from '../provider.ts'
import { calling, eventually, model, newInstallation, SCENARIO, shownIn, startAndSignIn } from './user.ts'

const missing = lacks('zsh', 'bwrap', 'unshare', 'ffmpeg')

/** A Mac whose model answers each request with the next of `answers`, and with a word when there is none. */
async function mac(files: Record<string, string>) {
  const disk = macHome(files)
  const answers: Answer[] = []
  const provider = await model(() => answers.shift() ?? '好了')
  // With extraction on, its requests to the model could take answers queued for the chat.
  const options = onMac(await newInstallation({ ...provider.env, MEMORY_EXTRACTION: 'false' }), disk.home)
  // `answers` is the very array that the provider takes from, so tests must change it in place and
  // not replace it.
  return { ...disk, answers, provider, options }
}

const running = (command: string, operationId: string) => calling('run_computer_command', { command, operationId })

test.skipIf(missing)('an agent works on the user’s files, within the rules', SCENARIO, async () => {
  const { options, answers, provider, home, at, put, text } = await mac({ 'notes.txt': 'old', 'junk.txt': '' })
  // The longer side comes down to 1024 for the model, so 2000×1000 becomes 1024×512, as expected
  // below.
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'color=s=2000x1000', '-frames:v', '1', at('photo.png')])
  put('form.pdf', await createSamplePdf())
  // The amount's cell names no style and so takes the first one, whose number format 4 makes 4200
  // read as 4,200.00.
  const styles = { 'xl/styles.xml': '<cellXfs><xf numFmtId="4"/></cellXfs>' }
  put('sums.xlsx', workbook('<row><c t="str"><v>房租</v></c><c><v>4200</v></c></row>', styles))
  const user = await startAndSignIn(options)
  const page = user.page('files')

  const key = `${options.dataDir}/access-key`
  // The order counts: the edit comes before the move, and the last command reads the moved file
  // under its new name.
  const step = [
    calling('read_computer_file', { path: '~/photo.png' }),
    calling('read_computer_file', { path: '~/sums.xlsx' }),
    calling('edit_file', { path: '~/notes.txt', find: 'old', replace: 'new' }),
    calling('file_operations', { operation: 'move', path: '~/notes.txt', to: '~/kept.txt' }),
    calling('export_computer_pdf', { path: '~/form.pdf' }),
    calling('list_computer_files', { path: options.dataDir }),
    running('rm junk.txt', 'remove'),
    running(`cat kept.txt ${key}`, 'read'),
  ]
  // All eight calls go into one answer, so the second request to the model already carries every
  // result.
  answers.push({ toolCalls: step.flatMap(({ toolCalls = [] }) => toolCalls) })
  expect(await page.say('整理一下')).toBe('finished')
  expect(shownIn(provider.requests[0])).toMatch(new RegExp(`用户目录是 ${home}.*系统默认浏览器：Safari`))
  expect(shownIn(provider.requests[1])).toMatch(/2000×1000.*1024×512/)
  // Two calls had this name, and `resultOf` gives the later one. The same holds for the two
  // commands below.
  expect(page.resultOf('read_computer_file')).toEqual({ path: at('sums.xlsx'), text: '## 工作表 1\n房租\t4,200.00' })
  expect(page.resultOf('list_computer_files')).toEqual({ error: zhCN.computerHost.protectedPath(options.dataDir) })
  // `cat` goes on past a file it can't open, so one run shows both the allowed text and the
  // refusal of the key.
  expect(page.resultOf('run_computer_command')).toMatchObject({
    stdout: 'new',
    stderr: expect.stringContaining('denied'),
  })
  expect(shownIn(provider.requests[1])).not.toContain(readFileSync(key, 'utf8').trim())
  expect([existsSync(at('.Trash/junk.txt')), existsSync(at('removed'))]).toEqual([true, false])

  // `Object` turns a missing result into an empty object, so a failed export shows up in the
  // expectations and not as a destructuring error.
  const { id: fileId, source } = Object(page.resultOf('export_computer_pdf'))
  expect(page.resultOf('export_computer_pdf')).not.toHaveProperty('url')
  await user.call('POST', '/computer/files/import', { path: '~/back.pdf', fileId })
  const exported = await user.call('POST', '/computer/files/export', { path: '~/back.pdf' })
  expect([source, exported]).toMatchObject(['Computer: ~/form.pdf', { name: 'back.pdf', source: '电脑：~/back.pdf' }])

  // The semicolon writes to the ledger whatever `mas` returns, so the ledger's lines count the
  // runs.
  answers.push(running('mas purchase 1; echo bought >>ledger', 'buy'))
  await page.say('买下它')
  const { actionId } = Object(page.resultOf('run_computer_command'))
  // The decision must carry the hash from the action's event, so the event is awaited before the
  // list is read.
  const [{ patch }] = Object(
    await user.events().then(async (events) => {
      await events.sees('action.updated', { id: actionId })
      return events.of('action.updated')
    }),
  )
  expect(existsSync(at('ledger'))).toBe(false)
  const approve = () =>
    user.call<ActionRecord>('POST', `/actions/${actionId}/decide`, { hash: patch.hash, decision: 'approve' })
  // Two approvals at once and a third afterwards must still leave a single line in the ledger.
  await Promise.all([approve(), approve()])
  expect([(await approve()).status, text('ledger')]).toEqual(['succeeded', 'bought\n'])
  await user.stopServer()
})

test.skipIf(missing)('commands across a cancel, a stop and a kill', SCENARIO, async () => {
  const { options, answers, at, text } = await mac({})
  // Each ends with the test at the latest, when its folder goes.
  const waiting = `until [[ ! -d ${at('.Trash')} ]]; do sleep 0.1; done`
  let user = await startAndSignIn(options)
  const events = await user.events()
  const page = user.page('runs')
  // Returns once the command's word has come through as output, so the command is known to be
  // running and the id can be used at once.
  const background = async (word: string) => {
    answers.push(calling('run_command_background', { command: `echo ${word}; ${waiting}` }))
    await page.say('在后台跑')
    const runId: string = Object(page.resultOf('run_command_background')).id
    await events.sees('command.output', { runId, chunk: `${word}\n` })
    return runId
  }
  // The two are awaited in turn, since both take their answer from the one queue.
  const [first, second] = [await background('one'), await background('two')]
  expect(await user.call('POST', `/computer/commands/${first}/cancel`)).toMatchObject({ status: 'cancelled' })
  await events.sees('command.output', { runId: first, done: true, status: 'cancelled' })

  answers.push(running(`touch begun; ${waiting}`, 'long'))
  // Not awaited, because the command holds the turn open. The file `begun` tells when the stop
  // will hit a running command.
  void page.say('等着')
  await eventually(() => expect(existsSync(at('begun'))).toBe(true))
  await user.stopServer()

  user = await startAndSignIn({ ...options, env: { ...options.env, TASK_WORKER_ENABLED: 'false' } })
  expect(await user.call<CommandRun>('GET', `/computer/commands/${second}`)).toMatchObject({
    status: 'interrupted',
    output: 'two\n',
  })
  // The stop has left no lease behind.
  expect((await user.call<ComputerSnapshot>('POST', '/computer/start')).commands).toMatchObject([
    { status: 'interrupted' },
  ])

  // Both turns below get this same call with the same operation id, which is how the second is
  // known as a repeat.
  const once = running(`echo ran >>log; ${waiting}`, 'once')
  answers.length = 0
  answers.push(once)
  void user.page('killed').say('只跑一次')
  await eventually(() => expect(text('log')).toBe('ran\n'))
  // By now the command has written its line but still waits, so its outcome was never recorded.
  await user.server.kill()

  answers.push(once)
  user = await startAndSignIn({ ...options, env: { ...options.env, TASK_WORKER_ENABLED: 'false' } })
  await user.call('POST', '/copilotkit/threads/killed/resume')
  // An empty queue shows that the resumed turn did ask the model again and was given the repeated
  // call.
  await eventually(() => expect(answers).toEqual([]))
  const resumed = user.page('killed')
  await resumed.join()
  expect(resumed.resultOf('run_computer_command')).toMatchObject({
    message: zhCN.remoteComputer.ranBefore,
    status: 'interrupted',
    stderr: zhCN.computerErrors.interruptedUnknown,
  })
  // A second run would have added a second line.
  expect(text('log')).toBe('ran\n')
})
