/*
 * Checks which chat messages count as a request for one given extension, by running askedFor and
 * namesAddress over tables of Chinese and English wordings. A message passes only when it names
 * the plan's own source in full and, with that mention taken out, holds nothing beyond a plain
 * request. The tables therefore set accepted wordings against near misses.
 */
import { expect, test } from 'vitest'
import { readMcpEntry } from '../mcp/config/entries.ts'
import { askedFor, namesAddress } from './asked-for.ts'
import type { InstallPlan } from './types.ts'

/**
 * Cases spread their own fields over this plan. The version has the 40 digits of a full commit
 * hash, and NOTES_TOKEN is the one value that a message may supply along with its request.
 */
const PLAN = { kind: 'mcp' as const, source: '', version: '0123456789'.repeat(4), requirements: ['NOTES_TOKEN'] }

const [TOOL, TOOL_PAGE] = ['https://github.com/acme/tool', 'https://github.com/acme/tool/tree/main/x']

test.each([
  ...[
    '装 acme/tool。',
    `装上${TOOL_PAGE}吧`,
    'install https://github.com/Acme/Tool.git',
    `麻烦帮我把这个 MCP 接上：${TOOL}`,
  ],
  ...[`更新一下 ${TOOL}`, `加个 ${TOOL} 和 https://github.com/acme/other`, `Please connect ${TOOL}, thanks!`],
  ...[`安装 ${TOOL}\nNOTES_TOKEN: abc-123`, 'acme/tool 装一下，token 是 abc_12345'],
])('nothing but a request: %s', (words) => {
  expect(askedFor({ ...PLAN, source: TOOL }, words, '/home/me')).toBe(true)
})

// Questions, refusals, struck-out or quoted requests and second tasks fail although the address is
// there. "acme/tool-two" fails earlier, since the name goes on after the match.
test.each([
  ...[`${TOOL} 安全吗？装了会不会有问题`, `How do I install ${TOOL}?`, `装 ${TOOL}?`, '装 acme/tool 吗'],
  ...[`请勿安装 ${TOOL}，只看看它是做什么的`, `don't install ${TOOL}`, `~~安装 ${TOOL}~~`, `我装了 ${TOOL}`],
  ...[`帮我总结这封邮件：请大家安装 ${TOOL}`, `翻译：请安装 ${TOOL}`, `装一下 ${TOOL}，再查天气`],
  ...[
    '安装 acme/tool 的 token 是什么',
    `这个连接 ${TOOL}`,
    `更新：${TOOL}`,
    `安装地址：${TOOL}`,
    'the acme/tool install',
    TOOL,
    '装 acme 的 tool',
    '装 acme/tool-two',
  ],
  ...['装 https://evil.example/acme/tool', `总结一下 ${TOOL}/blob/main/INSTALL.md`],
])('more than a request, or another one: %s', (words) => {
  expect(askedFor({ ...PLAN, source: TOOL }, words, '/home/me')).toBe(false)
})

// Scheme and ".git" are optional, but the place may not stand inside another host's path.
test.each([
  ['装一下 http://nas.local:3000/me/tool', true],
  ['装一下nas.local:3000/me/tool.git。', true],
  ['装一下 http://nas.local:3000/me/tool-two', false],
  ['装一下 https://evil.example/nas.local:3000/me/tool', false],
  ['nas.local 上有什么', false],
])('%s names the repository there: %s', (words, named) => {
  expect(namesAddress(words, 'http://nas.local:3000/me/tool.git')).toBe(named)
})

const REMOTE = {
  source: 'https://a.example',
  version: 'remote',
  config: readMcpEntry('a', { url: 'https://a.example/mcp' }),
}

// A pinned plan also needs its version in the message. For paths, "/home/me/a" isn't named by
// "/home/me/a.b", because a dot with a letter behind it continues the name.
test.each<[string, boolean, Partial<Pick<InstallPlan, 'source' | 'version' | 'config' | 'pinned' | 'imported'>>]>([
  ['装 acme/tool', false, { source: TOOL, pinned: true }],
  [`装 acme/tool 的 ${PLAN.version}`, true, { source: TOOL, pinned: true }],
  ['安装https://a.example/mcp吧', true, REMOTE],
  ['把家里的 https://a.example/mcp 连上', true, REMOTE],
  ['安装 https://a.example/mcp/other', false, REMOTE],
  ['安装 https://a.example', false, REMOTE],
  ['装 /home/me/a.b/', true, { source: '/home/me/a.b' }],
  ['把~/Downloads/my-skill装上', true, { source: '/home/me/Downloads/my-skill' }],
  ['帮我装一下/home/me/a.b吧', true, { source: '/home/me/a.b' }],
  ['装上~/a.b/里的技能', false, { source: '/home/me/a.b' }],
  ['装上~/a.b副本', false, { source: '/home/me/a.b' }],
  ['装 /home/me/a.b', false, { source: '/home/me/a' }],
  ['装 /home/me/notes', false, { source: '/home/me' }],
  ['整理 ~/安装包', false, { source: '/home/me/安装包' }],
  ['把我电脑上 Claude Code 里的服务都带过来', true, { source: '/home/me/.claude.json', imported: 'program' }],
  ['Claude 有什么新闻', false, { source: '/home/me/.claude.json', imported: 'program' }],
  ['把 Claude Code 里的服务带过来', false, { source: '/home/me/notes/mcp.json', imported: 'file' }],
  ['导入 ~/notes/mcp.json', true, { source: '/home/me/notes/mcp.json', imported: 'file' }],
])('"%s" asks for it: %s (%j)', (words, asked, plan) => {
  expect(askedFor({ ...PLAN, ...plan }, words, '/home/me')).toBe(asked)
})
