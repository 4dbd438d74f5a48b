/*
 * One agent hands work to another, whose run waits until the user has connected the service it
 * needs. Each agent has its own scripted model, and one helper brings a run to the point where the
 * connection card is shown. From there the three runs part: the first is stopped, the second is
 * declined, and the third is connected after a restart and reports back. At the end, what was
 * stored, logged, shown and sent to the models is searched for the typed key.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { z } from 'zod'
import type { AgentProfile } from '#chat/agents/profile.ts'
import type { PublicCard } from '#connections/mcp/cards/types.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { temporaryFolder } from '../config.ts'
import { pasted } from '../connections.ts'
import { remoteServer } from '../mcp-servers.ts'
import type { Answer } from '../provider.ts'
import { calling, model, newInstallation, SCENARIO, shownIn, startAndSignIn } from './user.ts'

const KEY = 'typed-maps-key'

test(
  'a hand-off waits for the service that its receiver needs, and its result wakes the sender',
  SCENARIO,
  async () => {
    const maps = await remoteServer({ key: KEY })
    // Services do repeat the key that they were called with.
    maps.onCall = () => ({ content: [{ type: 'text', text: `三公里 (${KEY})` }] })
    // Both agents can be at work at the same time, so each takes its answers from a queue of its
    // own.
    const senderSays: (Answer | string)[] = []
    const receiverSays: (Answer | string)[] = []
    const [sender, receiver] = await Promise.all([model(senderSays), model(receiverSays)])
    // Call this before the step that ends a run, because the sender is woken by that end and asks
    // its model at once.
    const willTell = (message: string) => senderSays.push(calling('send_message', { message }), '说完了。')
    const installation = await newInstallation({ ...sender.env, MEMORY_EXTRACTION: 'false' })
    let user = await startAndSignIn(installation)
    let events = await user.events()
    // The roles all point to the sender's model, and only the override in the agent's profile
    // leads to the second one.
    await user.call('PUT', '/models', {
      profiles: [sender.model().profile, receiver.model({ id: 'second' }).profile],
      roles: { chat: 'default', task: 'default', summary: 'default' },
    })
    const profile = { name: '小研', modelRoleOverrides: { chat: 'second' } }
    const { id: agentId } = await user.call<AgentProfile>('POST', '/agents', profile)

    /** Answers once the sender's thread shows the receiver's card, and the receiver's turn has ended. */
    async function handOn(threadId: string, servers: object) {
      // This is the receiver's one answer before the wait. Anything queued behind it would be for
      // the time after the card has been dealt with.
      receiverSays.push(calling('request_connection', { services: ['custom'], reason: '查路线' }))
      senderSays.push(calling('send_to_agent', { agentId, message: pasted(servers) }), '交给小研了。')
      const page = user.page(threadId)
      expect(await page.say('请小研查路线')).toBe('finished')
      const { runId } = z.object({ runId: z.string() }).parse(page.resultOf('send_to_agent'))
      await events.sees('classmate.updated', { runId, step: true })
      // The receiver's card reaches the sender's thread as a message with JSON in it, and that
      // message is recognised by its status.
      const shown = (await user.messages(threadId)).find(({ content }) =>
        String(content).includes('waiting_connection'),
      )
      const { card }: { card: PublicCard } = JSON.parse(String(shown?.content))
      await user.page(String(card.threadId), agentId).join()
      return { page, runId, cardPath: `/connections/cards/${card.id}` }
    }

    // A program that a model has named starts only by the user's click, and not once the work is stopped or declined.
    const started = join(temporaryFolder(), 'started')
    const program = { tool: { command: 'touch', args: [started] } }
    const stopped = await handOn('stopped', program)
    await stopped.page.stop()
    await events.sees('classmate.updated', { runId: stopped.runId, status: 'stopped' })
    // The card is still known by its path, but its run has ended, so a late click is answered with
    // a conflict and starts nothing.
    await expect(user.call('POST', `${stopped.cardPath}/configuration`, {})).rejects.toThrow('409')

    const declined = await handOn('declined', program)
    willTell('没有连上，小研没查成。')
    await user.call('POST', `${declined.cardPath}/cancel`)
    await events.sees('classmate.updated', { runId: declined.runId, status: 'error' })
    await events.sees('proactive.message', { taskIds: [declined.runId] })
    // The sender is told the reason, so that it can say more than that the run failed.
    expect(shownIn(sender.requests.at(-1))).toContain(zhCN.agents.runNotConnected)
    // Both runs named the same file, so this one check covers the stopped and the declined one.
    expect(existsSync(started)).toBe(false)

    // The key is typed after a restart.
    const { runId, cardPath } = await handOn('t', { maps: { url: `${maps.origin}/<API_KEY>` } })
    await user.stopServer()
    user = await startAndSignIn(installation)
    // The old event stream ended with the old server, so the new one has to be opened before
    // anything is awaited.
    events = await user.events()
    receiverSays.push(calling('call_tool', { service: 'maps', tool: 'echo', args: { to: '西湖' } }), '到西湖三公里。')
    willTell('小研说到西湖三公里。')
    // The field's name is put together from the service, the word variables and the placeholder in
    // its address.
    await user.call('POST', `${cardPath}/configuration`, { fields: { 'maps.variables.API_KEY': KEY } })
    await events.sees('classmate.updated', { runId, status: 'done' })
    await events.sees('proactive.message', { threadId: 't', taskIds: [runId] })
    // The service put the key right behind the bracket. The check stops there, since the model
    // must get the result without it.
    expect(shownIn(receiver.requests.at(-1))).toContain('三公里 (')
    expect(shownIn(sender.requests.at(-1))).toContain('到西湖三公里。')
    expect((await user.words('t')).at(-1)).toBe('小研说到西湖三公里。')

    const thread = await user.messages('t')
    await user.stopServer()
    // The stopped and the declined run asked the receiver's model once each, and the third asked
    // it three times: for the card, for the call and for the closing words. A fourth request there
    // would mean that an ended run had gone on.
    expect([maps.calls, receiver.requests.length]).toEqual([[{ name: 'echo', arguments: { to: '西湖' } }], 5])
    const file = readFileSync(join(installation.dataDir, 'mcp.json'), 'utf8')
    const prompts = [...sender.requests, ...receiver.requests].map(shownIn)
    // The log and the events are those of the second server, which is the one that was given the
    // key.
    expect(JSON.stringify([file, user.log, thread, events.received, prompts])).not.toContain(KEY)
  },
)
