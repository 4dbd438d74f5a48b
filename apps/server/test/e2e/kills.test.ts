/*
 * Four threads talk to the server until it is killed, again and again on the same installation.
 * After each start, the questions noted as begun must be there with their answers. The notes
 * outlive the kills, so later rounds check the earlier ones too.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { model, newInstallation, SCENARIO, startAndSignIn, type User } from './user.ts'

const KILLS = Number(process.env.KILLS ?? 4)
const THREADS = ['a', 'b', 'c', 'd']

test(
  'killed at any moment, the server keeps every message whose turn had begun, and answers it',
  SCENARIO,
  async () => {
    // Searches from the newest message back, so the answer names the latest question, such as
    // "答问7" for "问7".
    const provider = await model(({ body }) => `答${/问\d+/.exec(JSON.stringify(body.messages.toReversed()))?.[0]}`)
    const installation = await newInstallation(provider.env)
    const begun = new Map(THREADS.map((threadId) => [threadId, [] as string[]]))
    let count = 0

    async function talkUntilKilled(user: User, threadId: string, onBegun: () => void) {
      for (;;) {
        // The counter is shared by the threads, so no two questions have the same text or id.
        const content = `问${count++}`
        const body = { threadId, runId: '', messages: [{ id: content, role: 'user', content }] }
        const response = await user.server.request('POST', '/api/copilotkit/agent/default/run', body)
        for await (const chunk of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
          // A question counts from this event on. One that was cut off earlier may be lost.
          if (!chunk.includes('"RUN_STARTED"')) continue
          begun.get(threadId)?.push(content)
          onBegun()
        }
      }
    }

    // With four kills there are five starts, and the last round only checks.
    for (let kills = 0; ; kills++) {
      const user = await startAndSignIn(installation)
      for (const [threadId, questions] of begun) {
        const expected = questions.flatMap((question) => [question, `答${question}`])
        await expect.poll(() => user.words(threadId), { interval: 500 }).toEqual(expect.arrayContaining(expected))
      }
      if (kills === KILLS) return user.stopServer()

      const talking = Promise.withResolvers<void>()
      const talks = THREADS.map((threadId) => talkUntilKilled(user, threadId, talking.resolve).catch(() => {}))
      await talking.promise
      await sleep(Math.random() * 200)
      await user.server.kill()
      // Waits until the broken requests have ended, so the notes don't change while the next round
      // compares them.
      await Promise.all(talks)
    }
  },
)
