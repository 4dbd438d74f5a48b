/** The real Codex on the started server, over a model on loopback. */
import { randomUUID } from 'node:crypto'
import { chmodSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, test } from 'vitest'
import type { ActionRecord } from '#chat/actions/types.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { temporaryFolder } from '../config.ts'
import { macHome, onMac } from '../mac/index.ts'
import { findProgram, lacks } from '../programs.ts'
import { model, newInstallation, SCENARIO, startAndSignIn } from './user.ts'

const missing = lacks('bwrap', 'codex', 'curl', 'unshare', 'zsh')

// The model's side is a fixed list of steps, one for each request: our own tool, a forbidden
// command, a deletion, a purchase and the closing words. What Codex was told about its commands is
// read back from its last request, which carries the conversation so far.
test.skipIf(missing)(
  'Codex calls our tools, is refused what the policy forbids, and buys once what is approved',
  SCENARIO,
  async () => {
    // The script adds its second argument to `~/bought` as a line: `mas purchase 1` writes "1",
    // and a second purchase would leave "1" there twice.
    const disk = macHome({ mas: '#!/bin/sh\necho "$2" >> ~/bought\n', 'old.mp4': '' })
    chmodSync(disk.at('mas'), 0o755)
    const todos = [{ content: '买一个', status: 'in_progress' }]
    const steps = [
      called('todo_write', { todos }, 'mcp__orvanel'),
      called('exec_command', { cmd: 'csrutil disable' }),
      called('exec_command', { cmd: 'rm ~/old.mp4' }),
      called('exec_command', { cmd: '~/mas purchase 1' }),
      said('买好了。'),
    ]
    const provider = await model(({ path }) => {
      // A request to another path doesn't use up a step. It gets a 404, as does one that comes
      // after the last step.
      const step = path.endsWith('/responses') ? steps.shift() : undefined
      return step ? { raw: step } : { error: { status: 404 } }
    })

    const options = onMac(await newInstallation({ ...codexOver(provider.url), MEMORY_EXTRACTION: 'false' }), disk.home)
    const user = await startAndSignIn(options)
    const profiles = [{ id: 'codex', kind: 'codex', model: 'any', vision: true }]
    await user.call('PUT', '/models', { profiles, roles: { chat: 'codex', task: 'codex', summary: 'codex' } })
    const events = await user.events()
    const page = user.page('t')
    // Not awaited yet, as the turn can't finish before the purchase is decided below.
    const turn = page.say('买一个')

    await events.sees('action.updated', { threadId: 't' })
    const { id, hash }: ActionRecord = Object(events.of('action.updated')[0]?.patch)
    const approve = () => user.call('POST', `/actions/${id}/decide`, { hash, decision: 'approve' })
    // Three approvals of one card at once must still leave a single line in `~/bought`.
    await Promise.all([approve(), approve(), approve()])
    expect(await turn).toBe('finished')

    expect(page.words.at(-1)).toBe('买好了。')
    expect(disk.text('bought')).toBe('1\n')
    expect(await user.call('GET', '/copilotkit/threads/t/todos')).toEqual({ todos })
    const { body } = Object(provider.requests.at(-1))
    expect(JSON.stringify(body)).toContain(zhCN.policy.sip)
    // The empty string is the content of old.mp4, now read from the trash: `rm` became a move, and
    // Codex was told so.
    expect([disk.text('.Trash/old.mp4'), JSON.stringify(body)]).toEqual([
      '',
      expect.stringContaining(zhCN.computerHost.trashed),
    ])
    // Its own goals and helpers would go on after the turn.
    const offered: { name?: string }[] = body.tools
    expect(offered.filter(({ name = '' }) => /goal|agent/.test(name))).toEqual([])
    await user.stopServer()
  },
)

/** Codex with settings of its own. Whatever else it would reach on the internet ends at a closed port. */
function codexOver(url: string): { PATH: string; CODEX_HOME: string } {
  const [bin, home] = [temporaryFolder(), temporaryFolder()]
  // Loopback is exempt, or the model itself would be out of reach.
  const proxy = 'HTTP_PROXY=http://127.0.0.1:9 HTTPS_PROXY=http://127.0.0.1:9 NO_PROXY=127.0.0.1'
  // The wrapper comes first on PATH, so it names the real program by the path that was found for
  // it and doesn't start itself. `exec` puts Codex in the shell's place, where signals reach it
  // directly.
  writeFileSync(join(bin, 'codex'), `#!/bin/sh\n${proxy} exec '${findProgram('codex')}' "$@"\n`, { mode: 0o755 })
  const provider = `[model_providers.ours]\nname = "ours"\nbase_url = "${url}"\n`
  writeFileSync(join(home, 'config.toml'), `model_provider = "ours"\n${provider}`)
  return { PATH: `${bin}${delimiter}${process.env.PATH}`, CODEX_HOME: home }
}

// Each as the events of a Responses API.

function called(name: string, args: object, namespace?: string): object[] {
  // The Responses API carries a call's arguments as a JSON string, not as an object.
  return answer({ type: 'function_call', call_id: randomUUID(), name, namespace, arguments: JSON.stringify(args) })
}

function said(text: string): object[] {
  const message = { type: 'message', id: randomUUID(), role: 'assistant', content: [{ type: 'output_text', text }] }
  // The delta names its message by id and brings the whole text in one piece.
  return answer(message, { type: 'response.output_text.delta', item_id: message.id, delta: text })
}

/**
 * Deltas belong between the item's start and its end. A function call has none, as its item is
 * already complete.
 */
function answer(item: object, ...deltas: object[]): object[] {
  const response = { id: randomUUID(), usage: { input_tokens: 1, output_tokens: 1, total_tokens: 2 } }
  return [
    { type: 'response.created', response },
    { type: 'response.output_item.added', item },
    ...deltas,
    { type: 'response.output_item.done', item },
    { type: 'response.completed', response },
  ]
}
