/** Which Codex thread carries on a chat thread, and how it is set up so that our policy stands before its tools. */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { z } from 'zod'
import { abortable } from '#core/util/abort.ts'
import { maybe } from '#core/util/schema.ts'
import { quoted } from '#core/util/shell.ts'
import type { CodexModel } from '../../models/profile.ts'
import { CODEX_THREADS, type CodexBinding } from '../../threads/types.ts'
import { CodexRefusal } from '../client.ts'
import { threadAnswerSchema } from '../protocol.ts'
import type { CodexSession } from './session.ts'

type Ask = (method: string, params: object) => Promise<unknown>

const INSTRUCTIONS =
  '你在墨萤内运行。当前同学的资料、规则、工具和任务，以每轮应用上下文为准；不要让旧轮次的资料覆盖本轮。你写好的文件如果是用户要的成品，调用墨萤的 present_file 工具发这个路径，用户会看到交付卡；自己用的中间文件（脚本、草稿）不用发。'

const hookSchema = z.object({ key: z.string(), command: maybe(z.string()), currentHash: maybe(z.string()) })
const hooksAnswerSchema = z.object({ data: z.array(z.object({ hooks: z.array(hookSchema) })) })

/**
 * Resumes the chat thread's Codex thread, or starts one when there is none or Codex no longer has it.
 * Fails rather than leave a thread with full access and no hook.
 */
export async function bindThread(
  model: CodexModel,
  session: CodexSession,
  cwd: string,
  signal: AbortSignal,
): Promise<CodexBinding> {
  await requireCurl(model.codex.environment(), signal)
  const { store } = model.codex.services
  const ask: Ask = (method, params) => abortable(session.client.request(method, params), signal)
  const parameters = {
    model: model.profile.model,
    cwd,
    // Codex takes a hook whose answer it can't read as having no objection, and a shell that prints something at its
    // start is enough for that. So it also has to ask us, over its own connection, before it runs a command.
    approvalPolicy: 'untrusted',
    sandbox: 'danger-full-access',
    config: await trustedConfiguration(ask, session, cwd),
    developerInstructions: INSTRUCTIONS,
  }

  const resume = async (stored: CodexBinding): Promise<CodexBinding | undefined> => {
    const configured = session.nativeId === stored.nativeId
    try {
      const answer = await ask('thread/resume', { ...(configured ? { cwd } : parameters), threadId: stored.nativeId })
      return { ...stored, nativeId: threadIdOf(answer) }
    } catch (error) {
      if (error instanceof CodexRefusal) return undefined
      throw error
    }
  }

  const stored = await store.get(session.owner, CODEX_THREADS, session.threadId)
  const resumed = stored && (await resume(stored))
  const binding = resumed ?? { id: session.threadId, nativeId: threadIdOf(await ask('thread/start', parameters)) }
  session.nativeId = binding.nativeId
  await store.put(session.owner, CODEX_THREADS, binding, { replace: true })
  return binding
}

/** Notes how far Codex has read, unless the chat thread has been given another Codex thread meanwhile. */
export async function markSeen(model: CodexModel, owner: string, seen: CodexBinding): Promise<void> {
  const { id, nativeId, lastMessageId } = seen
  const { store } = model.codex.services
  await store.compareAndSwap(owner, CODEX_THREADS, id, { nativeId }, { lastMessageId })
}

/** Without it the hook would refuse every tool. */
async function requireCurl(env: Record<string, string>, signal: AbortSignal): Promise<void> {
  try {
    await promisify(execFile)('curl', ['--version'], { env, signal, windowsHide: true })
  } catch (cause) {
    throw new Error('墨萤的安全检查需要 curl，但它无法运行，这一轮没有开始。请先安装 curl。', { cause })
  }
}

/** How long Codex is to wait for a hook or a tool, in seconds. The user may take half an hour for each card. */
const PATIENCE = 7200

/**
 * The shell commands by which Codex asks us. It takes a hook that fails or that it has waited for too long as having no
 * objection, but for exit code 2 with words on standard error. Before a tool any failure becomes that, and curl gives up
 * first. At the end of a turn that code, which curl has too, would mean "go on": there no failure may be seen.
 */
function hookCommands(policyFile: string) {
  const ask = `curl -q --noproxy '*' --max-time ${PATIENCE - 100} --silent --show-error --fail --data-binary @- --config ${quoted(policyFile)}`
  // The outer shell is the user's own, whichever that is: only quotes and "||" are left to it.
  return {
    PreToolUse: `${ask} || sh -c 'echo 墨萤的安全检查没有完成，这一步没有执行。 >&2; exit 2'`,
    Stop: `${ask} || true`,
  }
}

/** Codex runs only hooks that are trusted by their hash, and tells the hash only for a thread that has them. */
async function trustedConfiguration(ask: Ask, { client, loopback }: CodexSession, cwd: string): Promise<object> {
  const commands = hookCommands(loopback.policyFile)
  const hooks = (command: string) => [{ type: 'command', command, timeout: PATIENCE }]
  const configuration = (state: object) => ({
    'features.hooks': true,
    'features.mcp_tool_list_changed': true,
    // Both go on after the turn, where nobody sees or stops them. Our own tools hand work on and pursue goals.
    'features.goals': false,
    'features.multi_agent': false,
    hooks: {
      PreToolUse: [{ matcher: '*', hooks: hooks(commands.PreToolUse) }],
      Stop: [{ hooks: hooks(commands.Stop) }],
      state,
    },
    mcp_servers: {
      ...client.mcpServers,
      // Unless `required`, our tools would be missing from a turn when the computer is too busy to list them at once.
      orvanel: { url: loopback.toolsUrl, tool_timeout_sec: PATIENCE, required: true },
    },
  })

  const probe = { ephemeral: true, cwd, config: configuration({}), sandbox: 'read-only', approvalPolicy: 'never' }
  const threadId = threadIdOf(await ask('thread/start', probe))
  const { data } = hooksAnswerSchema.parse(await ask('hooks/list', { threadId }))
  const listed = data.flatMap((entry) => entry.hooks)
  const ours = Object.values(commands).map((command) => listed.filter((hook) => hook.command === command))
  if (ours.some((hooks) => hooks.length === 0 || hooks.some((hook) => !hook.currentHash))) {
    throw new Error('Codex 没有加载墨萤的安全检查，这一轮没有开始。请更新 Codex 后再试。')
  }
  return configuration(
    Object.fromEntries(ours.flat().map((hook) => [hook.key, { enabled: true, trusted_hash: hook.currentHash }])),
  )
}

function threadIdOf(answer: unknown): string {
  return threadAnswerSchema.parse(answer).thread.id
}
