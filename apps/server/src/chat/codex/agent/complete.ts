import type { OnUsage } from '#core/usage/meter.ts'
import { abortable } from '#core/util/abort.ts'
import type { CodexModel } from '../../models/profile.ts'
import { threadAnswerSchema, turnFailure } from '../protocol.ts'
import { CodexTurn } from '../turn.ts'

interface CodexCompleteOptions {
  system: string
  prompt: string
  /** Lets Codex use its own web search. */
  webSearch?: boolean
  signal: AbortSignal
  onUsage?: OnUsage
}

/**
 * One question in a read-only thread without a shell, which is forgotten afterwards. It answers the whole text, or
 * fails: with the signal's reason once that aborts.
 */
export async function codexComplete(model: CodexModel, options: CodexCompleteOptions): Promise<string> {
  const { codex } = model
  const { redactCredentials: redact } = model
  const cwd = codex.workspace()
  const client = await codex.client(cwd, options.signal)
  const lost = new AbortController()
  const signal = AbortSignal.any([options.signal, lost.signal])
  client.onFailure = (error) => lost.abort(error)
  // A close that the server asks for isn't reported as a failure.
  void client.exited.then(() => lost.abort(new Error('Codex 已关闭。')))

  let turn: CodexTurn | undefined
  try {
    const started = client.request('thread/start', {
      model: model.profile.model,
      ephemeral: true,
      cwd,
      sandbox: 'read-only',
      approvalPolicy: 'never',
      developerInstructions: redact(options.system),
      config: {
        'features.shell_tool': false,
        'features.code_mode': false,
        web_search: options.webSearch ? 'live' : 'disabled',
        mcp_servers: client.mcpServers,
      },
    })
    const { thread } = threadAnswerSchema.parse(await abortable(started, signal))

    let text = ''
    const input = [{ type: 'text', text: redact(options.prompt) }]
    turn = new CodexTurn(client, { threadId: thread.id, input }, (notification, own) => {
      if (own && notification.method === 'item/agentMessage/delta') text += notification.delta
    })
    const outcome = await abortable(turn.outcome, signal)
    if (outcome.status !== 'completed') throw turnFailure(outcome)
    await turn.reportUsage(options.onUsage)
    return text
  } finally {
    // Nobody waits for the answer: the release closes the program.
    if (turn?.accepted) void turn.interrupt().catch(() => {})
    codex.clients.release(client)
  }
}
