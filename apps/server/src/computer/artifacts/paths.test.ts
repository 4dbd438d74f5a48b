/*
 * Checks which paths count as sensitive and how a path is shown to the user.
 */
import { expect, test } from 'vitest'
import { displayPath, sensitivePath } from './paths.ts'

test.each([
  ...['.env', '.ENV.local', 'prod.env', '.envrc', '.ssh/config', '.netrc', '.zsh_history', '.history', 'id_rsa.pub'],
  ...['a.PEM', 'login.keychain-db', 'tdata/x', 'Login Data-journal', 'key4.db', '.config/gh/x', 'Library/Messages/x'],
])('%s is sensitive', (path) => expect(sensitivePath(`/home/li/${path}`)).toBe(true))

// Near misses: `gh` counts only behind `.config`, and of the `key` databases only 3 and 4.
test.each(['gh/x', 'work/messages/x', '.environment', 'history', 'cookies.md', 'monkey', 'key5.db'])(
  '%s is not',
  (path) => expect(sensitivePath(`/home/li/${path}`)).toBe(false),
)

// `/home/lisa` begins with `/home/li` but lies outside it.
test.each([
  ['/home/li/a/b.md', '~/a/b.md'],
  ['/home/li', '~'],
  ['/home/lisa/b.md', 'b.md'],
])('%s is shown as %s', (path, shown) => expect(displayPath(path, '/home/li')).toBe(shown))
