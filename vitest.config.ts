import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['{apps,packages}/**/*.test.ts'],
    globalSetup: './apps/server/test/dump.ts',
    // The files of one process share their modules, and so one database engine. A test that changes `process.env`,
    // globals or module state puts it back.
    isolate: false,
    // The first test of a process waits for that engine, which takes seconds on a busy machine.
    testTimeout: 30_000,
    hookTimeout: 30_000,
  },
})
