import { existsSync } from 'node:fs'
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { TestProject } from 'vitest/node'
import { engineHandle } from '#core/db/embedded.ts'
import { Engine } from '#core/db/engine.ts'
import { migrate } from '#core/db/migrate.ts'
import { baseTables, migrations } from '#core/db/schema.ts'
import { sha256Hex } from '#core/util/hash.ts'

declare module 'vitest' {
  interface ProvidedContext {
    databaseDump: string
  }
}

/** One migrated database for all test files, kept until the schema or a dependency changes. */
export default async function setup({ config, provide }: TestProject) {
  // Here, since their tests lie in too many files for each to say so.
  if (!process.env.PGHOST) process.stderr.write('Skipping the tests on PostgreSQL for want of a server: see .ci/run\n')

  const folder = join(config.root, 'node_modules/.cache/test-database')
  const dependencies = await readFile(join(config.root, 'package-lock.json'), 'utf8')
  const dump = join(folder, `${sha256Hex(JSON.stringify([dependencies, baseTables, migrations]))}.tar`)
  if (!existsSync(dump)) {
    const engine = await Engine.open({ initDbStartParams: ['--wal-segsize=1'] })
    await migrate(engineHandle(engine))
    await mkdir(folder, { recursive: true })
    await writeFile(`${dump}.${process.pid}`, await (await engine.dumpDataDir('none')).bytes())
    await rename(`${dump}.${process.pid}`, dump)
    await engine.close()
  }
  provide('databaseDump', dump)
}
