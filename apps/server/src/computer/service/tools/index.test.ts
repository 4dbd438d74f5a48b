import { existsSync, renameSync, rmSync, symlinkSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { createSamplePdf } from '@assistant/integrations/pdf'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { z } from 'zod'
import { jsonSchemaOf } from '#chat/engine/tool.ts'
import type { Store } from '#core/db/store.ts'
import { Files } from '#core/files/files.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { testActions } from '../../../../test/actions.ts'
import { testConfig } from '../../../../test/config.ts'
import { standInMac } from '../../../../test/mac/index.ts'
import { lacks } from '../../../../test/programs.ts'
import { holdNext, scriptedComputer } from '../../../../test/remote-computer.ts'
import { mountRoutes } from '../../../../test/routes.ts'
import { Artifacts } from '../../artifacts/artifacts.ts'
import { commandResult, type RemoteDesktop } from '../backend.ts'
import { computerRoutes } from '../routes.ts'
import type { ComputerService } from '../service.ts'
import { computerInstructions, computerTools } from './index.ts'

/**
 * Gives the tools of one turn along with the parts that a test steers: `turn` to abort it,
 * `before` to refuse a call, `actions` to approve a card. Owner, thread and scope are fixed, so
 * two results over the same store see each other's commands, cards and artifacts. With a `taskId`
 * the tools act for a task instead of a chat turn.
 */
function toolsOver({ computer, store }: { computer: ComputerService; store: Store }, taskId?: string) {
  const config = testConfig()
  const { actions } = testActions(store)
  const files = new Files(store, config, { sign: () => 'signed' })
  const artifacts = new Artifacts(store, config.dataDir, { publish() {} })
  const turn = new AbortController()
  const before = vi.fn(async () => {})
  const tools = computerTools(
    { computer, files, artifacts },
    {
      owner: 'o',
      agentId: 'lin',
      threadId: 't',
      taskId,
      scope: 'chat:t:m',
      signal: turn.signal,
      before,
      // Proposals go to real actions in the store under the tool's key, so a repeated key finds
      // the earlier card, as the consent test needs.
      confirm: (proposal, key) => actions.propose('o', proposal, { key }),
    },
  )
  // `Object` turns `undefined` into `{}`, so that a test can read or spread the answer of a tool
  // that returns nothing. A name that no tool has gives `{}` as well, so a misspelt one shows up
  // only in the expectations.
  const call = async (name: string, args: object = {}) =>
    Object(await tools.find((tool) => tool.name === name)?.execute(args))
  const routes = mountRoutes('/c', computerRoutes({ computer, files }), 'o')
  return { tools, call, before, turn, actions, artifacts, routes }
}

describe.skipIf(lacks('zsh', 'bwrap'))('on the user’s Mac', () => {
  async function mac(files: Record<string, string> = {}) {
    const made = await standInMac(files)
    return { ...made, ...toolsOver(made) }
  }

  test('the calls of one step run in their order, each asking only at its turn whether it may', async () => {
    const { call, before, text, at } = await mac()
    // `last` exists only after the fifth call has moved `b` there. If all six asked at the start,
    // none would be refused and `~/never` would be made.
    before.mockImplementation(async () => {
      if (existsSync(at('last'))) throw new Error('stopped')
    })
    // All are started at once, yet each needs what the one before has left: `a` holds `1`, `cat a
    // a` makes `11` of it in `b`, the edit turns `11` into `2`, and the move takes `b` to `last`.
    // The third call fails for its empty `find` and doesn't hold up those after it.
    const answers = await Promise.all([
      call('write_computer_file', { path: '~/a', text: '1' }),
      call('run_computer_command', { command: 'cat a a >b', operationId: 'x' }),
      call('edit_file', { path: '~/b', find: '', replace: '' }),
      call('edit_file', { path: '~/b', find: '11', replace: '2' }),
      call('file_operations', { operation: 'move', path: '~/b', to: '~/last' }),
      call('mkdir_computer', { path: '~/never' }),
    ])
    expect(answers).toMatchObject([
      { message: zhCN.artifacts.writtenHint(at('a')) },
      { status: 'succeeded' },
      { error: expect.stringContaining('find') },
      { replacements: 1 },
      { to: at('last') },
      { error: 'stopped' },
    ])
    expect(text('last')).toBe('2')
  })

  test('a list that is replaced by the line that was to be added can be put back', async () => {
    const { call } = await mac({ '购物.txt': '牛奶\n鸡蛋\n', '日报.md': '# 日报\n周一\n', 'new.txt': '' })
    const noteOn = async (path: string, text: string) => (await call('write_computer_file', { path, text })).message
    // The new text has none of the old lines, so the message must hand back the old list.
    expect(await noteOn('~/购物.txt', '面包\n')).toContain('牛奶\n鸡蛋')
    // Here the heading stays and only the line below it is new, which counts as an ordinary
    // change: the old text isn't repeated.
    expect(await noteOn('~/日报.md', '# 日报\n周二\n')).not.toContain('周一')
    // An empty file and one that doesn't exist yet have nothing to give back.
    for (const path of ['~/new.txt', '~/other.txt']) expect(await noteOn(path, '面包')).not.toContain('原来')
  })

  test('a list that the user has changed by hand isn’t written over from memory', async () => {
    const { call, put, text, at } = await mac()
    const write = (words: string) => call('write_computer_file', { path: '~/购物.txt', text: words })
    await write('牛奶\n面包\n大米\n')
    // Leaves out `面包`, which is allowed, since the chat itself wrote that line and nobody has
    // touched the file since.
    expect(await write('牛奶\n大米\n')).not.toHaveProperty('error')
    put('购物.txt', '牛奶\n大米\n妈妈的药\n')
    // The text lacks `妈妈的药`, which the user has added in the meantime. Writing it would lose that
    // line, so the model is told to read again.
    expect((await write('牛奶\n大米\n鸡蛋\n')).error).toContain('重新读')
    // Without a new reading, but the user's line is in it, so nothing of theirs is lost.
    expect(await write('牛奶\n大米\n妈妈的药\n鸡蛋\n')).not.toHaveProperty('error')
    put('购物.txt', '大米\n妈妈的药\n鸡蛋\n')
    // The opposite case: the user has struck out `牛奶`, and this text would bring it back.
    expect((await write('牛奶\n大米\n妈妈的药\n鸡蛋\n盐\n')).error).toContain('重新读')
    // After a reading the chat knows the user's version, so the next write may drop even their
    // lines.
    await call('read_computer_file', { path: '~/购物.txt' })
    await write('盐\n大米\n')
    expect(text('购物.txt')).toBe('盐\n大米\n')
    // With the file gone there is no change of the user's to lose, so the same text is simply
    // written anew.
    rmSync(at('购物.txt'))
    expect(await write('盐\n大米\n')).not.toHaveProperty('error')
  })

  test('a chat takes back what it has itself changed in a text, by an edit or a command', async () => {
    const { call, put } = await mac()
    const write = (text: string) => call('write_computer_file', { path: '~/a.js', text })
    await write('a()\nb()\n')
    // The file is now `a(1)`, `log()`, `b()`. The write below drops `log()` and the argument
    // again, which is no loss of the user's work because the chat put them there.
    await call('edit_file', { path: '~/a.js', find: 'a()\n', replace: 'a(1)\nlog()\n' })
    expect(await write('a()\nc()\n')).not.toHaveProperty('error')
    // Adds a semicolon to each line behind the back of the file tools. The change must still count
    // as the chat's own, or the next write, without semicolons, would be refused.
    await call('run_computer_command', { command: "sed -i 's/$/;/' a.js", operationId: 'format' })
    expect(await write('a()\nd()\n')).not.toHaveProperty('error')
    await call('edit_file', { path: '~/a.js', find: 'd', replace: 'e' })
    // The line `mine()` comes from outside the chat, so the write after it is refused, though the
    // chat made all the changes before.
    put('a.js', 'a()\ne()\nmine()\n')
    expect((await write('a()\ne()\nf()\n')).error).toContain('重新读')
  })

  test('a list that is put back has its keys again, though they were never shown', async () => {
    const list = '邮箱\nsk-abcdefghijklmnop\n'
    const { call, text } = await mac({ '密码.txt': list })
    const write = async (words: string) =>
      (await call('write_computer_file', { path: '~/密码.txt', text: words })).message
    // What follows the marker in the message is the old list as the model sees it, with the key
    // replaced by `[redacted]`.
    const [, shown = ''] = (await write('网银\n')).split('原来是：\n')
    expect(shown).toContain('[redacted]')
    // Writes back just what was shown, plus one line. The file must get the real key in place of
    // the placeholder, although no answer ever held it.
    await write(`${shown}网银\n`)
    expect(text('密码.txt')).toBe(`${list}网银\n`)
  })

  test('a long list whose end was cut off when it was read stays as it is', async () => {
    // The 6000 lines come to 46,889 characters, so the text written below, cut at 40,000, lacks
    // the last 6,889. Taken at its word, it would cost the user the end of the list; the answer
    // points to `edit_file` instead.
    const list = Array.from({ length: 6000 }, (_, at) => `客人 ${at}`).join('\n')
    const { call, text } = await mac({ '客人.txt': list })
    const answer = await call('write_computer_file', { path: '~/客人.txt', text: list.slice(0, 40_000) })
    expect([answer.error, text('客人.txt')]).toEqual([expect.stringContaining('edit_file'), list])
  })

  test('a long list that one line takes the place of is in the Trash, also where an older one is', async () => {
    const lists = ['客人', '新客人'].map((who) => Array.from({ length: 2000 }, (_, at) => `${who} ${at}`).join('\n'))
    const { call, put, text, at } = await mac({ '客人.txt': '' })
    // Reading and writing go through this link, while the checks look at the file behind it: the
    // write must change that file, and the Trash must name the copy after it.
    symlinkSync(at('客人.txt'), at('名单'))
    for (const list of lists) {
      put('客人.txt', list)
      // In the second round the list has replaced what this chat wrote, so it has to be read again
      // before it may be written over.
      await call('read_computer_file', { path: '~/名单' })
      // The message names the copy in the Trash. That name is taken from it and opened, which
      // proves in each round that the copy holds that round's list, also when the earlier one is
      // already there.
      const { message } = await call('write_computer_file', { path: '~/名单', text: '客人 甲' })
      const [, kept] = /废纸篓里，叫「(客人（.+）\.txt)」/.exec(message) ?? []
      expect([text('客人.txt'), text(`.Trash/${kept}`)]).toEqual(['客人 甲', list])
    }
  })

  test('a PDF of the library never takes the place of another file', async () => {
    const { call, put, text } = await mac()
    put('1月/发票.pdf', Buffer.from(await createSamplePdf()))
    put('12月/发票.pdf', '十二月')
    // Export takes the PDF from the computer into the library and gives its id there; import
    // writes it back to a path on the computer.
    const { id: fileId } = await call('export_computer_pdf', { path: '~/1月/发票.pdf' })
    const importing = (path: string) => call('import_computer_pdf', { path, fileId })
    // The path is taken by another file with the same name, so the import fails and that file
    // keeps its content. A free path works, and the answer carries the library's name for the PDF,
    // not the one in the path.
    expect((await importing('~/12月/发票.pdf')).error).toContain('已经存在')
    expect(text('12月/发票.pdf')).toBe('十二月')
    expect(await importing('~/12月/发票 2.pdf')).toHaveProperty('name', '发票.pdf')
  })

  test('a table that Excel would garble is told of', async () => {
    const { call } = await mac()
    const noteOn = async (path: string, text: string) => (await call('write_computer_file', { path, text })).message
    // Only the first of the three gets the hint: it has Chinese characters and no byte order mark.
    // The second starts with the mark, and the third is plain ASCII, which reads the same without
    // one.
    expect(await noteOn('~/礼金.csv', '姓名,金额')).toContain('Excel')
    expect(await noteOn('~/礼金.csv', '\ufeff姓名,金额')).not.toContain('Excel')
    expect(await noteOn('~/gifts.csv', 'name,sum')).not.toContain('Excel')
  })

  test('a command that needs consent gets one card, which answers for no other command', async () => {
    const { call, actions, store, home } = await mac({ 'a/': '' })
    const buy = { command: 'mas purchase 1', operationId: 'x' }
    const waiting = await call('run_computer_command', buy)
    expect(waiting).toMatchObject({ status: 'waiting_approval' })
    // `~` is the folder that a command without `cwd` gets, so this is the same command and must
    // answer with the same card.
    expect(await call('run_computer_command', { ...buy, cwd: '~' })).toEqual(waiting)
    const { id, hash, data } = await actions.expireIfDue('o', waiting.actionId)
    // `toEqual` passes over keys that are `undefined`, so the `taskId` and `background` in the
    // proposal need no mention.
    expect(data).toEqual({ command: buy.command, cwd: home, reason: '涉及付款或下单。', agentId: 'lin', threadId: 't' })

    await actions.decide('o', id, hash, 'approve')
    // The approval has already run the command. The same call now only reports that result under
    // the same key.
    expect(await call('run_computer_command', buy)).toEqual({ status: 'succeeded', actionId: id, result: 'done' })
    // Each differs from the approved command in one thing, the text or the folder. An
    // `operationId` that was used before must not lend its approval to either.
    for (const other of [{ command: 'mas purchase 2' }, { cwd: '~/a' }]) {
      expect(await call('run_computer_command', { ...buy, ...other })).toEqual({
        error: zhCN.computerErrors.operationIdTaken,
      })
    }
    // A background command has no `operationId`; its key is made of the resolved folder and the
    // command. `~` and `home` resolve to the same folder and share a card, `~/a` gets its own, so
    // two wait. The array must match in length, so a third would fail.
    for (const cwd of ['~', home, '~/a']) await call('run_command_background', { command: buy.command, cwd })
    expect(await store.listByStatus('o', 'actions', 'awaiting_review')).toMatchObject([
      { data: { background: true } },
      {},
    ])
  })

  // The reason of the abort decides: the two that stand for a stop by the user end the run, while
  // a turn that is simply complete leaves it going.
  test.each([
    ['cancel', 'cancelled'],
    ['cancelled', 'cancelled'],
    ['complete', 'running'],
  ])('a background run that starts as its turn ends with "%s" is %s', async (reason, status) => {
    const { call, turn, artifacts } = await mac()
    // Aborted before the call, so the run is started under a signal that has already fired, and
    // the tool must look at the reason after the start.
    turn.abort(reason)
    const { id: runId, artifactId, ...run } = await call('run_command_background', { command: 'sleep 60' })
    expect(run).toMatchObject({ status })
    expect(await artifacts.get('o', artifactId)).toMatchObject({ kind: 'command', threadId: 't' })
    // Cancelling a run that is cancelled already gives the same status. In the last case this also
    // ends the `sleep`.
    expect(await call('cancel_command', { runId })).toMatchObject({ status: 'cancelled' })
  })

  test('a background command that an earlier server started is said to go on, maybe', async () => {
    const { call, store } = await mac()
    const { id: runId } = await call('run_command_background', { command: 'sleep 60' })
    // Sets the status by hand, in place of a server that went away while the command ran. From
    // then on its fate is unknown, so the status, the list and even a cancellation must say so and
    // not claim that it has ended.
    await store.query(`update command_runs set status = 'interrupted'`)
    const unknown = { status: 'interrupted', message: zhCN.computerHost.outOfSight }
    expect(await call('command_status', { runId })).toMatchObject(unknown)
    expect(await call('computer_status')).toMatchObject({
      background: [{ id: runId, command: 'sleep 60', ...unknown }],
    })
    expect(await call('cancel_command', { runId })).toMatchObject(unknown)
  })

  test('deleting for good needs no card, but spares what may not go to the Trash', async () => {
    const { call, at } = await mac({ 'old/a': '', '.ssh/id': '' })
    const remove = (path: string) => call('file_operations', { operation: 'delete_directory', path })
    expect(await remove('~/old')).toEqual({ status: 'succeeded', result: '已永久删除「~/old」。' })
    // The refusal comes as an error, and the check below makes sure that the folder is still
    // there, while `old` is really gone.
    expect(await remove('~/.ssh')).toEqual({ error: zhCN.computerHost.autorunPath(at('.ssh')) })
    expect([existsSync(at('old')), existsSync(at('.ssh/id'))]).toEqual([false, true])
  })

  test('no way of changing a file loses a key that the model may not see', async () => {
    const env = 'TOKEN=sk-abcdefghijklmnop\nPORT=3000\n'
    const { call, text } = await mac({ '.env': env })
    const path = '~/.env'
    const read = await call('read_computer_file', { path })
    expect(read.message).toContain('原文还在文件里')

    // The lines have changed places and the port is new, so the key has to be found by its
    // setting, not by its position in the file.
    const sorted = 'PORT=4000\nTOKEN=[redacted]\n'
    const written = await call('write_computer_file', { path, text: sorted })
    // Both sides count: the file has the real key again, and the answer doesn't give it away.
    expect([text('.env'), JSON.stringify(written)]).toEqual([
      'PORT=4000\nTOKEN=sk-abcdefghijklmnop\n',
      expect.not.stringContaining('sk-abc'),
    ])
    // A shell would write the placeholder as it stands and lose the key, so both ways of running a
    // command refuse it and name `edit_file`.
    const command = `printf '${sorted}' > .env`
    for (const run of ['run_computer_command', 'run_command_background']) {
      expect((await call(run, { command, operationId: run })).error).toContain('edit_file')
    }
    const edit = (find: string, replace: string) => call('edit_file', { path, find, replace })
    // Here the placeholder sits in a line that the edit itself changes, by adding quotes, and the
    // edit is refused. In the next one its line is the same in `find` and `replace`, so the key
    // stays and only the lines around it change.
    expect((await edit('TOKEN=[redacted]', 'TOKEN="[redacted]"')).error).toContain('[redacted]')
    await edit('PORT=4000\nTOKEN=[redacted]', '# 端口\nPORT=5000\nTOKEN=[redacted]')
    expect(text('.env')).toBe('# 端口\nPORT=5000\nTOKEN=sk-abcdefghijklmnop\n')
    // Putting a new value where the placeholder was is a change of the key on purpose, and goes
    // through.
    await edit('TOKEN=[redacted]', 'TOKEN=new')
    expect(text('.env')).toBe('# 端口\nPORT=5000\nTOKEN=new\n')

    // A new file has no key to put back, so the placeholder is written literally, and the message
    // has to say that it isn't the key.
    expect((await call('write_computer_file', { path: '~/new', text: sorted })).message).toContain('不是密钥')
    expect(text('new')).toBe(sorted)
  })

  test('a listed file has the time of the user’s own clock', async () => {
    const { call, at } = await mac({ 'a.md': '' })
    // In UTC this is 17:30 on the day before, so an answer in the wrong zone would show another
    // date too.
    const time = new Date('2026-01-02T01:30:00+08:00')
    utimesSync(at('a.md'), time, time)
    vi.stubEnv('TZ', 'Asia/Shanghai')
    // Registered as a hook so that the zone is reset even when an expectation fails, and doesn't
    // leak into other tests.
    onTestFinished(() => void vi.unstubAllEnvs())
    const { entries } = await call('list_dir', { path: '~' })
    expect(entries).toContainEqual(expect.objectContaining({ path: 'a.md', modifiedAt: '2026-01-02T01:30:00+08:00' }))
  })

  test('only what the file tools may read is presented', async () => {
    const { call, at } = await mac({ 'a.md': 'a' })
    expect(await call('present_file', { path: '~/a.md' })).toMatchObject({
      version: 1,
      unchanged: false,
      message: '已展示「a.md」。',
    })
    // The same file by its absolute path, with the same content: no second version is made.
    expect(await call('present_file', { path: at('a.md') })).toMatchObject({ version: 1, unchanged: true })
    expect(await call('present_file', { path: '~/app/data/key' })).toEqual({
      error: zhCN.computerHost.protectedPath('~/app/data/key'),
    })
    const page = '<script src="https://cdn.example/chart.js"></script>\r\n<img src="data:image/png,">\n'
    const written = await call('present_content', { kind: 'web', title: '图', content: `\`\`\`html\n${page}\`\`\`\n` })
    // Only the script is named as not loaded. The picture has its data in the page and needs no
    // network.
    const unloaded = zhCN.artifacts.notLoaded(['https://cdn.example/chart.js'])
    expect(written.message).toBe(`已展示「图」。${unloaded}${zhCN.artifacts.openAsFile}`)
    // The same page without the fence around it counts as unchanged, so the fence isn't part of
    // what is kept.
    expect(await call('present_content', { kind: 'web', title: '图', content: page })).toMatchObject({
      unchanged: true,
    })
    const list = '<input type="checkbox" onchange="localStorage[this.id] = this.checked">'
    await call('write_computer_file', { path: '~/list.html', text: list })
    expect(await call('present_file', { path: '~/list.html' })).toMatchObject({
      message: `已展示「list.html」。页面里的这些在卡片里没有用：保存到下次打开。${zhCN.artifacts.openFile}`,
    })
    const code = { kind: 'code', content: 'x', language: 'c++' }
    expect(await call('present_content', { ...code, title: '例子' })).toMatchObject({ message: '已展示「例子」。' })
    // A line break in the title is refused, while the language `c++` above passes with its signs.
    expect(await call('present_content', { ...code, title: 'a\nb' })).toHaveProperty('error')
    expect(await call('read_computer_file', { path: '~/gone' })).toEqual({
      error: zhCN.computerHost.operations.missing(at('gone')),
    })
  })

  test('a screenshot is presented from outside the roots, but nothing hidden for which its folder is exchanged', async () => {
    // Only `Work` is open to the file tools, so the picture lies outside the roots and in a hidden
    // folder as well.
    const made = await standInMac(
      { 'Work/': '', '.cache/orvanel/screenshots/a.png': 'a' },
      { config: (home) => ({ computerHostRoots: [join(home, 'Work')] }) },
    )
    const { call } = toolsOver(made)
    const pictures = made.at('.cache/orvanel/screenshots')
    expect(await call('present_file', { path: join(pictures, 'a.png') })).toMatchObject({ version: 1 })
    // The screenshot folder becomes a link to the app's data. The path to `key` still looks like
    // one to a screenshot, so a check of the path alone would let it through. The error names the
    // path as it was asked for, not where it leads.
    renameSync(pictures, made.at('Work/old'))
    symlinkSync(made.at('app/data'), pictures)
    for (const path of [join(pictures, 'key'), '~/app/data/key']) {
      expect(await call('present_file', { path })).toEqual({ error: zhCN.computerHost.protectedPath(path) })
    }
  })
})

/**
 * A desktop that answers every action with the same receipt and picture. Its schema refuses the
 * action `bad`, so that a test can see what happens to one the desktop doesn't know.
 */
function desktop() {
  const receipt = { id: 'r', status: 'succeeded', command: 'desktop wait 1s', cwd: '', stdout: '', stderr: '' } as const
  const result = {
    receipt: { ...receipt, truncated: false, startedAt: '' },
    width: 8,
    height: 6,
    mimeType: 'image/jpeg',
  }
  return {
    size: '8x6',
    actionSchema: z.object({ action: z.string() }).refine(({ action }) => action !== 'bad'),
    desktopAction: vi.fn<RemoteDesktop['desktopAction']>(async () => ({ ...result, data: 'AAAA', path: '/shot.jpg' })),
    takeScreen: vi.fn<RemoteDesktop['takeScreen']>(),
    latestScreenshot: async () => ({ mimeType: 'image/jpeg', bytes: Buffer.from('picture') }),
    desktopUrl: async () => ({ url: 'https://view.invalid' }),
  }
}

test('a container has no desktop, and nothing of the user’s own computer', async () => {
  const made = await scriptedComputer()
  const { tools, call, routes } = toolsOver(made)
  expect(tools.map(({ name }) => name).join(' ')).not.toMatch(/use_desktop|file_operations|background|present_file/)
  // The spaces around `ls` are trimmed before it runs, and `outsideSandbox` has no effect here: it
  // doesn't appear in the call that reaches `exec`.
  const run = () => call('run_computer_command', { command: ' ls ', operationId: 'x', outsideSandbox: true })
  const receipt = await run()
  expect(receipt).toMatchObject({ id: expect.stringMatching(/./), command: 'ls', message: undefined })
  // Only a later millisecond shows that it ran before.
  await sleep(2)
  // The second call has the first one's times and only the message is new, so it answers from the
  // stored run. The single entry in `exec.mock.calls` confirms it.
  expect(await run()).toEqual({ ...receipt, message: zhCN.remoteComputer.ranBefore })
  expect(made.exec.mock.calls).toEqual([['ls', '/workspace', expect.any(AbortSignal), { timeoutMs: 30_000 }]])
  expect(await routes.call('GET', '/c/desktop')).toMatchObject({
    status: 404,
    body: { error: zhCN.computerErrors.noDesktop },
  })
  expect((await routes.app.request('/c/commands/x/cancel', { method: 'POST' })).status).toBe(404)
  expect(await routes.call('POST', '/c/commands', { command: 'ls', timeoutSeconds: 601 })).toMatchObject({
    status: 422,
  })
})

test('in a container nobody is told to open a file', async () => {
  const { call } = toolsOver(await scriptedComputer())
  // The page prints, which its card can't do. The message says so and ends there, without the
  // advice to open the file that the same kind of page gets on the Mac.
  const page = '<button onclick="print()">打印</button>'
  expect(await call('present_content', { kind: 'web', title: '表', content: page })).toMatchObject({
    message: '已展示「表」。页面里的这些在卡片里没有用：打印。',
  })
})

test('code that only begins like a fence is shown at once', { timeout: 60_000 }, async () => {
  const { call } = toolsOver(await scriptedComputer())
  // Tildes can open a fence in Markdown, but this line never ends and nothing closes it. A pattern
  // that tries again from each of the 500,000 characters would run past the timeout.
  const content = { kind: 'code', title: '线', content: '~'.repeat(500_000) }
  expect(await call('present_content', content)).toMatchObject({ version: 1 })
})

test('a task is told that nothing it presents has a card in the conversation', async () => {
  const { call } = toolsOver(await scriptedComputer(), 'task')
  expect(await call('present_content', { kind: 'markdown', title: '行程', content: '周六' })).toMatchObject({
    message: `已展示「行程」。${zhCN.artifacts.noCardFromTask}`,
  })
})

test('a document that comes back without its rest is told of, and a translation isn’t', async () => {
  const { call } = toolsOver(await scriptedComputer())
  const show = (title: string, content: string) => call('present_content', { kind: 'markdown', title, content })
  const days = Array.from({ length: 20 }, (_, day) => `第 ${day + 1} 天：上午看老城，下午去海边，晚上住旅馆`)
  await show('行程', days.join('\n'))
  // Nineteen of the twenty days are replaced by a remark that they stay the same, so the model is
  // asked for the whole text. The short one is kept all the same: the next is version 3.
  expect(await show('行程', `${days[0]}（其余不变）`)).toMatchObject({
    message: expect.stringContaining('把全文再展示一次'),
  })
  expect(await show('行程', days.join('\n'))).toMatchObject({ message: '已展示「行程」（第 3 版）。' })

  // The translation shares no line with the original and is shorter, yet nothing is missing from
  // it. The exact message shows that no warning was added.
  await show('通知', 'The pool is closed for repairs until Friday evening.')
  expect(await show('通知', '泳池维修，周五晚上前关闭。')).toMatchObject({ message: '已展示「通知」（第 2 版）。' })
})

test('whether the computer is on is told without what all chats have printed there', async () => {
  const made = await scriptedComputer()
  made.exec.mockResolvedValue(commandResult({ exitCode: 0, stdout: '字'.repeat(1000) }))
  // Twelve outputs of 1000 characters would make 12,000. Each is cut to 200 and an ellipsis, which
  // keeps the whole answer below 6000.
  for (let count = 0; count < 12; count++) await made.computer.execute('o', { command: 'cat log' })
  const { call } = toolsOver(made)
  const answer = await call('computer_status')
  expect(answer).toMatchObject({ status: 'running', commands: { 9: { stdout: `${'字'.repeat(200)}…` } } })
  expect(JSON.stringify(answer).length).toBeLessThan(6000)
  for (const name of ['start_computer', 'stop_computer']) expect(await call(name)).toEqual(answer)
})

test('an agent at work leaves a computer off that the user has stopped', async () => {
  const made = await scriptedComputer()
  const { call, routes } = toolsOver(made)
  // The user's stop comes through the route, not through a tool, while the turn behind `call` is
  // under way.
  await routes.call('POST', '/c/stop')
  expect(await call('start_computer')).toEqual({ error: zhCN.remoteComputer.stoppedByUser })
  // A second `toolsOver` stands for a turn that begins after the stop, and may start the computer.
  // Once it runs, the first turn gets an answer again too.
  expect(await toolsOver(made).call('start_computer')).toMatchObject({ status: 'running' })
  expect(await call('start_computer')).toMatchObject({ status: 'running' })
})

test('a remote computer says how to read what is no text, and asks for no path again', async () => {
  const { call } = toolsOver(await scriptedComputer())
  // The ending is in capitals and must be recognised all the same. The exact error rules out an
  // added question about the path.
  const answer = await call('read_computer_file', { path: '/workspace/Vertrag.DOCX' })
  expect(answer).toEqual({ error: zhCN.remoteComputer.onlyText })
})

test('a call waits while another chat uses the computer, but no longer than its own turn goes on', async () => {
  const made = await scriptedComputer()
  const { call, before } = toolsOver(made)
  // Occupies the computer with another chat's command and returns only once that has reached
  // `exec`. The function it gives back lets the command finish and waits for it, so no call is
  // left hanging.
  const hold = async () => {
    const held = holdNext(made.exec)
    const other = made.computer.execute('o', { command: 'make' })
    await held.reached
    return () => Promise.all([held.answer(commandResult({ exitCode: 0 })), other])
  }
  let free = await hold()
  const listed = call('list_computer_files', { path: '/workspace' })
  // `before` is asked again and again during the wait, not just once. Three calls prove that while
  // the computer is still held.
  await vi.waitFor(() => expect(before).toHaveBeenCalledTimes(3), 120_000)
  await free()
  expect(await listed).toEqual({})

  free = await hold()
  // The first question is let through and the second refused, so the call ends during its wait.
  // Its answer arrives before `free` is called; otherwise the test would hang here.
  before.mockResolvedValueOnce().mockRejectedValueOnce(new Error('stopped'))
  expect(await call('list_computer_files', { path: '/workspace' })).toEqual({ error: 'stopped' })
  await free()
})

test('a remote desktop shows the model its screenshot, and the pages only on request', async () => {
  const screen = desktop()
  const made = await scriptedComputer({ desktop: screen })
  const { tools, call, routes } = toolsOver(made)
  // `operationId` is required beside the desktop's own fields, though its schema doesn't have it.
  expect(tools.map(jsonSchemaOf)).toContainEqual(expect.objectContaining({ required: ['action', 'operationId'] }))
  expect(await computerInstructions(made.computer.provider)).toContain('8x6')

  // The answer has two parts: the facts as JSON text, and the picture as an image that the model
  // can look at.
  const [facts, picture] = await call('use_desktop', { action: 'wait', operationId: 'x' })
  expect(JSON.parse(facts.content)).toMatchObject({ receiptId: 'r', screen: { width: 8 }, savedTo: '/shot.jpg' })
  expect(picture).toEqual({ type: 'image', source: { type: 'data', value: 'AAAA', mimeType: 'image/jpeg' } })
  expect(await call('use_desktop', { action: 'bad', operationId: 'y' })).toHaveProperty('error')
  // One call in all, so `bad` never reached the desktop. The `operationId` is taken out of the
  // action and joined to the scope: `chat:t:m` and `x` give `chat:t:m:x`.
  expect(screen.desktopAction.mock.calls).toEqual([
    [
      'o',
      { action: 'wait' },
      expect.objectContaining({ idempotencyKey: 'chat:t:m:x', actor: { id: 't', answered: expect.any(Promise) } }),
    ],
  ])

  // The route leaves out the picture and its path; a page fetches the screenshot by the request
  // below.
  const { body } = await routes.call('POST', '/c/desktop/actions', { action: 'wait' })
  expect(body).toEqual({ receipt: expect.objectContaining({ id: 'r' }), width: 8, height: 6 })
  const shot = await routes.app.request('/c/desktop/screenshot')
  expect([shot.headers.get('Content-Type'), await shot.text()]).toEqual(['image/jpeg', 'picture'])
})

// A program with a window is refused in the foreground, where it would hold the command until
// closed, and takes the screen when it is sent to the background. The `&` in `2>&1` doesn't count
// as that. One that opens no window runs as usual: with `--headless` or `--version`, or where its
// name is only an argument or text in a here-document. `firefox --version; firefox` is refused for
// its second half.
test.each([
  ['cd /workspace && libreoffice a.odt', 'refused'],
  ['cd /workspace && firefox-esr "https://a.example/?b&c"', 'refused'],
  ['soffice a.docx >/dev/null 2>&1', 'refused'],
  ['google-chrome --no-sandbox https://a.example', 'refused'],
  ['DISPLAY=:0 firefox\nls', 'refused'],
  ['sudo -E /usr/bin/chromium a.html && sleep 3', 'refused'],
  ['firefox --version; firefox', 'refused'],
  ['cd /workspace &&\nfirefox-esr a.pdf >/dev/null 2>&1 &', 'takes the screen'],
  ['(nohup google-chrome a.html >/dev/null 2>&1 &)', 'takes the screen'],
  ['cp -v a.html /tmp && google-chrome /tmp/a.html >/dev/null 2>&1 &', 'takes the screen'],
  ['cat > versions <<E\nfirefox 128\nE', 'runs'],
  ['soffice a.docx --headless --convert-to pdf', 'runs'],
  ['soffice --headless --convert-to pdf a.docx &', 'runs'],
  ['which chromium\nchromium --headless a', 'runs'],
  ['google-chrome --version | head -1', 'runs'],
  ['sudo apt-get install -y \\\nfirefox-esr', 'runs'],
  ['python3 -m http.server >/dev/null 2>&1 &', 'runs'],
])('on a remote desktop, "%s" %s', async (command, expected) => {
  const screen = desktop()
  const { call } = toolsOver(await scriptedComputer({ desktop: screen }))
  const { error } = await call('run_computer_command', { command, operationId: 'x' })
  expect(error).toBe(expected === 'refused' ? zhCN.remoteComputer.holdsCommand : undefined)
  // A refused command must leave the screen alone too, so zero calls are expected there as well.
  expect(screen.takeScreen).toHaveBeenCalledTimes(expected === 'takes the screen' ? 1 : 0)
})

test('the times of a command are the user’s own, and what it has printed stays as it is', async () => {
  const made = await scriptedComputer()
  // Looks like a time in UTC, but it is the command's output, so it must not be turned into local
  // time as `startedAt` and `completedAt` are.
  const stdout = '2026-12-27T10:00:00Z'
  made.exec.mockResolvedValue(commandResult({ exitCode: 0, stdout }))
  vi.stubEnv('TZ', 'Asia/Shanghai')
  onTestFinished(() => void vi.unstubAllEnvs())
  const { call } = toolsOver(made)
  const own = { startedAt: expect.stringMatching(/\+08:00$/), completedAt: expect.stringMatching(/\+08:00$/), stdout }
  expect(await call('run_computer_command', { command: 'jq -j .at a', operationId: 'x' })).toMatchObject(own)
  expect(await call('computer_status')).toMatchObject({ commands: [own] })
})
