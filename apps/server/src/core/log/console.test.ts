/*
 * Runs a script in a child Node process that starts with one secret in its environment and adds
 * another midway, then checks both output streams.
 */
import { spawnSync } from 'node:child_process'
import { expect, test } from 'vitest'

// In a process of its own, because the console stays wrapped for good.
test('the console prints no secret of the environment, however it is asked to', () => {
  const script = `
    import { redactConsole } from '${new URL('console.ts', import.meta.url)}'
    redactConsole()
    process.env.late_password = 'second-secret'
    redactConsole()
    console.log('%s at 100%%s', 'first-secret', { n: 1 })
    console.dir(['second-secret'], { colors: true })
    console.error(new Error('first-secret'))
    console.trace('second-secret')`

  const env = { MY_API_KEY: 'first-secret', FORCE_COLOR: '1' }
  const { stdout, stderr } = spawnSync(process.execPath, ['-e', script], { env, encoding: 'utf8' })

  // `%%` prints one `%`, so the `s` after it takes no argument and the object is appended.
  expect(stdout).toBe("[redacted] at 100%s { n: 1 }\n[ '[redacted]' ]\n")
  // The `s` flag lets `.*` cross the stack lines between the two.
  expect(stderr).toMatch(/Error: \[redacted\].*Trace: \[redacted\]/s)
  expect(stderr).not.toContain('-secret')
})
