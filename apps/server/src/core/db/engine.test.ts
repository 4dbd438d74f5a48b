import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../test/config.ts'
import { prepareDatabaseFolder } from '../../../test/database.ts'
import { captureLog } from '../../../test/log.ts'
import { createStore } from './open.ts'
import type { Store } from './store.ts'

const crashes: Record<string, (store: Store) => Promise<unknown>> = {
  async 'a full disk'(store) {
    const sync = vi.spyOn(fs, 'fsyncSync').mockImplementation(() => {
      throw Object.assign(new Error('No space left on device'), { code: 'ENOSPC' })
    })
    syncBuiltinESMExports()
    try {
      return await store.transaction((query) => store.within(query).put('ann', 'notes', { id: 'b' }))
    } finally {
      sync.mockRestore()
      syncBuiltinESMExports()
    }
  },
  'an overflow of its stack': (store) =>
    store.query(`update records set data = (repeat('[', 200000) || id)::jsonb returning id`),
}

test.each(Object.entries(crashes))(
  'after %s the engine neither reports success nor hangs, and the next start has what was saved',
  async (_, crash) => {
    const log = captureLog()
    const dataDir = join(temporaryFolder(), 'postgres')
    await prepareDatabaseFolder(dataDir)
    const store = await createStore({ dataDir })
    await store.put('ann', 'notes', { id: 'a' })

    const crashed = { name: 'DatabaseCrashError' }
    await expect(crash(store)).rejects.toMatchObject(crashed)
    await expect(store.put('ann', 'notes', { id: 'c' })).rejects.toMatchObject(crashed)
    await store.close()
    expect(log.lines()).toMatchObject([{ error: crashed.name, message: expect.stringContaining('disk') }])

    const next = await createStore({ dataDir })
    onTestFinished(() => next.close())
    expect(await next.listByIds('ann', 'notes', ['a', 'c'])).toEqual([{ id: 'a' }])
  },
)
