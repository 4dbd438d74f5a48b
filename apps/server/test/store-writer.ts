// A process for tests to kill. It holds a data folder as a server does, saves records without end, and prints the
// id of each one that the store has answered as saved. Arguments: the data folder, then the store's options as JSON.
import { randomUUID } from 'node:crypto'
import { writeSync } from 'node:fs'
import { lockDataFolder } from '#core/db/folder-lock.ts'
import { createStore } from '#core/db/open.ts'

const [dataDir = '', options = ''] = process.argv.slice(2)
lockDataFolder(dataDir)
const store = await createStore(JSON.parse(options))
for (;;) {
  const { id } = await store.put('me', 'notes', { id: randomUUID() })
  writeSync(1, `${id}\n`)
}
