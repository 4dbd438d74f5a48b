/*
 * Runs the shut-down against a real HTTP server, with fakes for the agent, the database and the
 * lock. The fakes, the log and the exit all write to one `steps` list, so a single comparison
 * checks both what happened and in which order. The exit is only recorded, which keeps the test
 * process alive.
 */
import { expect, test, vi } from 'vitest'
import { site } from '../../test/site.ts'
import { createShutdown, type ShutdownOptions } from './shutdown.ts'

async function running(options: Partial<ShutdownOptions> = {}) {
  // The headers go out but the response never ends, so a client holds its connection open as an
  // event stream does.
  const { server, url } = await site((_request, response) => response.flushHeaders())
  const steps: string[] = []
  const step = (name: string) => vi.fn(async () => void steps.push(name))
  const backend = {
    server,
    agent: { stop: step('stop') },
    db: { close: step('close') },
    lock: { release: step('release') },
  }
  const exit = (code: number) => void steps.push(`exit ${code}`)
  // A logged failure carries its stack, of which only the first line is the same everywhere.
  const log = (line: string) => void steps.push(line.replace(/\n.*/s, ''))
  return { url, backend, steps, shutDown: createShutdown({ exit, log, graceMs: 20, ...options }) }
}

test('cuts the event streams, then stops once however often it is asked', async () => {
  const { url, backend, steps, shutDown } = await running()
  const stream = await fetch(url)
  await Promise.all([shutDown(Promise.resolve(backend)), shutDown(Promise.resolve(backend))])

  expect(steps).toEqual(['20ms 后还有连接没断(事件流),全部断开', 'stop', 'close', 'release', '后端已关闭', 'exit 0'])
  await expect(stream.text()).rejects.toThrow()
})

test('closes the store though the stop has failed', async () => {
  // Nobody connects here, so the server closes at once and the minute of grace never runs out.
  const { backend, steps, shutDown } = await running({ graceMs: 60_000 })
  backend.agent.stop.mockRejectedValue(new Error('stuck'))
  await shutDown(Promise.resolve(backend))
  expect(steps).toEqual(['停后台任务出错:Error: stuck', 'close', 'release', 'exit 1'])
})

test('a start that failed leaves nothing to stop', async () => {
  const { steps, shutDown } = await running()
  await shutDown(Promise.reject(new Error('no port')))
  expect(steps).toEqual(['后端已关闭', 'exit 0'])
})

test("doesn't wait for ever", async () => {
  const { steps, shutDown } = await running({ deadlineMs: 20 })
  // Not awaited, since a start that never settles keeps this promise pending.
  void shutDown(new Promise(() => {}))
  await expect.poll(() => steps).toEqual(['关闭超过 20ms 还没完成,强制退出', 'exit 1'])
})
