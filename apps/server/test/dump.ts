import { existsSync } from 'node:fs'
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { PGlite } from '@electric-sql/pglite'
import type { TestProject } from 'vitest/node'
import { engineHandle } from '#core/db/embedded.ts'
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
  const folder = join(config.root, 'node_modules/.cache/test-database')
  const dependencies = await readFile(join(config.root, 'package-lock.json'), 'utf8')
  const dump = join(folder, `${sha256Hex(JSON.stringify([dependencies, baseTables, migrations]))}.tar`)
  if (!existsSync(dump)) {
    const engine = await PGlite.create({ initDbStartParams: ['--wal-segsize=1'] })
    await migrate(engineHandle(engine))
    await mkdir(folder, { recursive: true })
    await writeFile(`${dump}.${process.pid}`, await (await engine.dumpDataDir('none')).bytes())
    await rename(`${dump}.${process.pid}`, dump)
    await engine.close()
  }
  provide('databaseDump', dump)
}
