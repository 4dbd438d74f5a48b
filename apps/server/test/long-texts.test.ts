/** Texts of strangers on which a pattern could take far longer than they are long. Meanwhile the whole server stands still. */
import { runInNewContext } from 'node:vm'
import { pricesIn } from '@assistant/domain/prices'
import { test } from 'vitest'
import { isSecret } from '#background/memory/screening.ts'
import { withoutRelativeTimes } from '#background/monitors/page-diff.ts'
import { answerAddresses } from '#chat/engine/conversation/tools/reply-address.ts'
import { pageLimits } from '#computer/artifacts/page-limits.ts'
import { isStillApproved } from '#computer/desktop/approved-label.ts'
import { decideBrowserAction, decideDesktopAction } from '#computer/policy/steps.ts'
import { downloadAudio } from '#computer/transcripts/download.ts'
import { needsApproval } from '#connections/mcp/tools/gate.ts'
import { isPlainRequest } from '#connections/plain-request.ts'
import { maskText } from '#core/log/index.ts'
import { protectConfig } from '#core/secrets/server-config.ts'

const LENGTH = 1_000_000
/** Far more than any of them needs. With a pattern that isn't linear they take minutes, or days. */
const LIMIT_MS = 20_000

const tool = (name: string) => ({ server: '', tool: name, name, description: '', inputSchema: {}, destructive: false })
/**
 * Puts the same text into the label and the window's address, so that one case covers the checks
 * on both.
 */
const aimedAt = (label: string) => ({ aimed: [label], window: { url: `https://a.example/${label}` } })
/**
 * Every fetch is refused at once, so only the work on the address before it takes time, and
 * nothing leaves the machine.
 */
const network = { fetch: () => Promise.reject(new Error('unreachable')), signal: new AbortController().signal }

/**
 * Each row has a name, the function to try and the pieces from which its long texts are made.
 * Where a reader adds fixed text around the run, that text leads the pattern into it or stops it
 * at the end, as the "a" after the dots of "Bearer ...a" does.
 */
const READERS: [what: string, read: (text: string) => unknown, pieces: string[]][] = [
  [
    'a label and an address on a page',
    (text) => decideDesktopAction('browser_click', {}, aimedAt(text)),
    ['中\uFEFF', '中 ', '〔', '1万 人', '取消', 'https://docs.', '/transfer'],
  ],
  [
    'a question on a page',
    (text) => decideDesktopAction('browser_click', {}, { aimed: [`button "确定〔${text}〕"`] }),
    ['取消 ', 'cancel a', '¥1 '],
  ],
  ['invisible characters in a label', (text) => decideBrowserAction('any', `付${text}`), ['\uFEFF']],
  ['what a service is given', (text) => decideBrowserAction('any', text), ['系统设置']],
  ['a watched page', withoutRelativeTimes, ['一', '1', '阅读 1', '1分钟前', 'an ', 'vor ']],
  ['a page with prices', pricesIn, ['1']],
  ['an approved label', (text) => isStillApproved(text, text, 0), ['*', 'dec', '12:30 ', '1件']],
  ['a page to be shown', (text) => pageLimits(`<script ${text}`), ['importmap']],
  ["a video's host", (text) => downloadAudio({ urls: [`https://a${text}b/`], referer: '' }, '', network), ['.']],
  ['any text for a model', (text) => maskText(`Bearer ${text}a`), ['.']],
  ['a request to install', (text) => isPlainRequest(`安装 地址${text}a`), [' ', '\uFEFF']],
  ['a key that is typed', (text) => isPlainRequest(`key${text}a`), [' ']],
  ["a service's address", (text) => protectConfig({ url: `https://a.example/${text}` }, async () => 'KEY'), ['?a']],
  ["a tool's name", (text) => needsApproval(tool(text), {}), ['create b ', 'book a ', 'order ']],
  ['a sender', (text) => answerAddresses({ from: text, replyTo: ['a@b.example'] }), ['_noreply', '-no-', '.']],
  ['what is to be remembered', isSecret, ['eyJ']],
]

// Makes one test of each piece, so a row with three pieces gives three. A reader that takes too
// long makes `runInNewContext` throw before `allSettled` is even called, and the test fails. A
// promise that a reader returns may reject, as the download's does: that is ignored, because only
// the synchronous time counts.
test.each(READERS.flatMap(([what, read, pieces]) => pieces.map((piece) => ({ what, read, piece }))))(
  '$what: $piece…',
  async ({ read, piece }) => {
    // `repeat` drops the fraction: the nine characters of "/transfer" go 111,111 times into the
    // length and give 999,999.
    const text = piece.repeat(LENGTH / piece.length)
    // Nothing else can interrupt a pattern.
    await Promise.allSettled([runInNewContext('read(text)', { read, text }, { timeout: LIMIT_MS })])
  },
)
