import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['{apps,packages}/**/*.test.ts'],
    globalSetup: './apps/server/test/dump.ts',
    setupFiles: './apps/server/test/each-file.ts',
    // The files of one process share their modules, and so one database engine. A test that changes `process.env`,
    // globals or module state puts it back.
    isolate: false,
    // Some tests make a new database or start servers, which has taken minutes on a busy machine.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: 120_000 } },
    silent: 'passed-only',
  },
})
