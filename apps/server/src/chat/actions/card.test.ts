/*
 * Checks the wording on approval cards by passing hand-made proposals to approvalCard and
 * comparing title, place and button. Command cases share one helper, whose stub replaces the
 * lookup of removal targets, so no file has to exist. They settle when file names may take the
 * place of the command and when it must be quoted.
 */
import { expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { approvalCard } from './card.ts'

const home = '/home/ann'
const cwd = '/home/ann/notes'
const { policy } = zhCN

function commandCard(command: string, reason: string, found: string[] | undefined, folder = cwd) {
  // An undefined list stands for a command without a removal program, an empty one for a removal
  // that finds nothing.
  const removeTargets = () => found?.map((name) => `${cwd}/${name}`)
  return approvalCard({ kind: 'computer.command', data: { command, cwd: folder, reason } }, { home, removeTargets })
}

test.each([
  ['rm a.txt old/b.txt', '', ['a.txt', 'old/b.txt'], '永久删除 notes 文件夹里的 a.txt、old/b.txt', '删除这 2 个文件'],
  [`/bin/rm -f 'a.txt' && rmdir old*/;`, '其他。', ['a.txt'], '永久删除 notes 文件夹里的 a.txt', '删除这个文件'],
  ['rm gone.txt', '', [], '永久删除 notes 文件夹里的文件', '永久删除'],
  ['ls *.log | xargs rm', `${policy.complexRemove}。`, ['a.log'], '永久删除 notes 文件夹里的 a.log', '删除这个文件'],
  ['find . -delete', `${policy.findDelete}。`, [], '永久删除 notes 文件夹里的文件', '永久删除'],
])('%s is shown as a removal', (command, reason, found, what, confirm) => {
  expect(commandCard(command, reason, found)).toMatchObject({ what, confirm, where: '~/notes' })
})

// The stub does find a.txt, so the reason or the line itself must rule the list out. Payment is
// checked before removal, hence the second row. A lone & or | splits no step but fails as a word,
// and the quoted blank leaves two words with unbalanced quotes.
test.each([
  ['rm -rf build; mas purchase 497799835', `${policy.payment}。`],
  ['rm a.txt', `${policy.payment}，会永久删除。`],
  ['rm a.txt', `${policy.security}。`],
  ['rm a.txt', '会自动运行。'],
  ['mas purchase 1 && rm a.txt', ''],
  ['rm a.txt\nmas purchase 1', '其他。'],
  ['rm a.txt & mas purchase 1', ''],
  ['rm a.txt | sh', ''],
  ['rm a.txt $(mas purchase 1)', ''],
  ['rm a.txt `mas purchase 1`', ''],
  ['rm a.txt > .zshrc', ''],
  ['rm -r a.txt $HOME/work', ''],
  ['rm a.txt "tax 2029.pdf"', ''],
  ['rm a.txt */b.txt', ''],
  ['cd .. && rm a.txt', ''],
  ['find . -name a.txt -delete', ''],
])('%j with the reason %j is shown as the command, as a list of files would hide a part of it', (command, reason) => {
  expect(commandCard(command, reason, ['a.txt'])).toMatchObject({ what: `在本机运行：${command}`, confirm: '允许运行' })
})

test('a removal is shown as the command when it finds nothing and is asked for another reason', () => {
  expect(commandCard('rm a.txt', '其他。', []).confirm).toBe('允许运行')
  expect(commandCard('true', policy.complexRemove, undefined).confirm).toBe('允许运行')
})

test('an installation quotes its command, also when that removes files', () => {
  expect(commandCard('brew install jq; rm a.txt', `${policy.install}。`, ['a.txt'])).toEqual({
    what: '安装软件：brew install jq; rm a.txt',
    where: '~/notes',
    why: `${policy.install}。`,
    confirm: '允许安装',
  })
})

// The first path segment is compared whole, so ..cache stays inside home, while /home/anna/work
// becomes ../anna/work and keeps its last name only.
test.each([
  ['/home/ann/', '~'],
  ['/home/ann/..cache', '~/..cache'],
  ['/home/anna/work', 'work'],
  ['/', '/'],
])('the folder %s is shown as %s', (folder, where) => {
  expect(commandCard('ls', '', undefined, folder).where).toBe(where)
})

test('the card of a desktop step leaves out coordinates, which tell the user nothing', () => {
  const data = { sessionId: 's', tool: 'computer_click', args: { x: 10, y: 20 }, reason: '' }
  expect(approvalCard({ kind: 'computer.desktop', data }, { home, removeTargets: () => undefined })).toEqual({
    what: policy.desktopTitle('computer_click', {}),
    where: '这台电脑',
    why: '这项操作需要你确认后才会执行。',
  })
})

// The dialog's text comes from the elements seen, under the id that the command names.
test('the card of an answer to a page’s dialog is no script’s', () => {
  const args = { command: { type: 'tab_handle_js_dialog', dialog_id: 'd', action: 'accept' } }
  const seen = { title: '收银台', elements: { d: 'confirm "付款？"' } }
  const data = { sessionId: 's', tool: 'browser_call', args, reason: '', seen }
  const card = approvalCard({ kind: 'computer.desktop', data }, { home, removeTargets: () => undefined })
  expect(card.what).toBe('在网页里：确认「confirm "付款？"」（收银台）')
})
