/*
 * Checks the macOS sandbox profile without starting the runner. `sandboxOf` builds the rules and
 * arguments with the production code, parses the profile's text into nested lists, and works out
 * for itself whether a deny rule hits a path. The tests put a table of places through that, with
 * and without approval, and search the text for anything that could widen it.
 */
import { symlinkSync } from 'node:fs'
import { expect, test } from 'vitest'
import { isWithin } from '#core/util/paths.ts'
import { MAC_PROGRAMS, macHome } from '../../../test/mac/index.ts'
import { darwinSandbox, sandboxRules } from './sandbox-darwin.ts'
import { darwinShell } from './shell-darwin.ts'

type Form = string | Form[]

/** Reads the profile as the runner would, and answers what it lets a command do. */
async function sandboxOf(home: string, approved: boolean, server = [`${home}/app/data`]) {
  const shell = darwinShell()
  const env = { SSH_AUTH_SOCK: '/tmp/launchd.1/Listeners', ZDOTDIR: `${home}/zsh`, RUN: '/run/user' }
  const [blocked, autorun] = [shell.blockedPaths(home), shell.autorunPlaces(home, env)]
  const rules = await sandboxRules({ home, roots: [home], server, blocked, autorun, env })
  const program = { file: 'true', args: [] }
  // `darwinSandbox` throws unless the runner's file exists, so this path has to be a real one,
  // though nothing is started.
  const { args } = await darwinSandbox(rules, MAC_PROGRAMS.sandbox)(program, { relaxed: approved })
  const profile = args[args.indexOf('-p') + 1] ?? ''
  // `(param "H0")` stands for what follows `H0=` in the arguments; a parameter that was not passed
  // fails the test. Plain tokens lose their quotes, and a regex its leading `#` too.
  const value = (form?: Form): string =>
    Array.isArray(form)
      ? (args.find((arg) => arg.startsWith(`${value(form[1])}=`))?.replace(/^\w+=/, '') ?? expect.fail('No parameter'))
      : String(form).replace(/^#?"|"$/g, '')

  function matches(filter: Form | undefined, path: string): boolean {
    const [kind, ...operands] = filter ?? []
    if (kind === 'subpath') return isWithin(value(operands[0]), path)
    if (kind === 'literal') return value(operands[0]) === path
    if (kind === 'regex') return new RegExp(value(operands[0])).test(path)
    if (kind === 'require-not') return !matches(operands[0], path)
    if (kind === 'require-any') return operands.some((operand) => matches(operand, path))
    if (kind === 'require-all') return operands.every((operand) => matches(operand, path))
    // `(remote unix-socket)` holds for any path here, so the `require-not` beside it decides.
    return kind === 'remote' || expect.fail(`Unknown filter ${kind}`)
  }
  // Quoted text is matched first, so that brackets inside a pattern stay within one token.
  const denials = parse(profile.match(/#?"[^"]*"|[()]|[^\s()]+/g) ?? []).filter((rule) => rule[0] === 'deny')
  const allows = (operation: string, path: string) =>
    !denials.some(
      (rule) => rule.includes(operation) && [...rule].some((filter) => Array.isArray(filter) && matches(filter, path)),
    )
  return { profile, allows }
}

function parse(tokens: string[]): Form[] {
  const forms: Form[] = []
  // All levels shift from the same array: a nested call takes its own `)`, and its caller goes on
  // right after it.
  for (let token = tokens.shift(); token && token !== ')'; token = tokens.shift()) {
    forms.push(token === '(' ? parse(tokens) : token)
  }
  return forms
}

/**
 * `~/app` and `~/Library` can't be written even when approved, as they lie above hidden folders,
 * while a neighbour such as `~/app/other` can.
 */
const PLACES = {
  never: {
    'file-read*': ['/Library/Keychains/a', '~/Library/Mail', '~/app/data/key'],
    'file-write*': ['~/app/data/key', '~/app', '~/Library', '~'],
  },
  'when approved': {
    'file-write*': [
      ...['/usr/local/bin/x', '~/.zshrc', '~/dotfiles/zshrc', '~/zsh/.zlogin.zwc', '~/.ssh/a', '~/.config'],
      ...['~/p/.git', '~/p/.GIT/Config', '~/p/.git/modules/a/b/hooks/x', '~/p/.git/worktrees/w/commondir'],
      ...['~/v/site-packages/x.pth', '~/.gnupg/gpg.conf', '~/.gnupg/S.dirmngr', '/tmp/launchd.1'],
    ],
    'network-outbound': ['/var/run/docker.sock'],
  },
  always: {
    'file-read*': ['/etc/hosts', '~/.zshrc', '~/app/other'],
    'file-write*': [
      '~/a',
      '~/app/other',
      '~/Library/Caches/a',
      '/tmp/a',
      '/dev/null',
      '~/p/.git/index',
      '~/.gitignore',
    ],
    'network-outbound': ['/private/var/run/mDNSResponder', '/tmp/launchd.1/Listeners', '~/my agent', '/run/user/agent'],
  },
}

test.each([false, true])('what the profile allows (approved: %s)', async (approved) => {
  // Covers the quoted, the `=` and the variable form: `${RUN}/agent` becomes `/run/user/agent`.
  // `none` is no absolute path, so it is dropped.
  const sshConfig = `Host *\n  IdentityAgent "~/my agent"\nidentityagent=\${RUN}/agent\nIdentityAgent none`
  const { home, at } = macHome({ '.ssh/config': sshConfig, 'dotfiles/zshrc': '' })
  // Writing to `~/dotfiles/zshrc` changes what `~/.zshrc` holds, so the link's target must be
  // refused as well.
  symlinkSync(at('dotfiles/zshrc'), at('.zshrc'))
  const { allows } = await sandboxOf(home, approved)
  for (const [when, operations] of Object.entries(PLACES)) {
    const allowed = when === 'always' || (when === 'when approved' && approved)
    for (const [operation, paths] of Object.entries(operations)) {
      for (const path of paths) {
        expect.soft(allows(operation, path.replace('~', home)), `${operation} ${path}`).toBe(allowed)
      }
    }
  }
})

test('no program is let out of the sandbox', async () => {
  const { profile } = await sandboxOf('/Users/u', false)
  expect(profile.match(/\(allow .*/g)).toEqual(['(allow default)'])
})

test('a folder’s name writes no rule', async () => {
  // Pasted into the profile, this name would end its string and its rule, and then allow
  // everything.
  const folder = '/srv/a")) (allow default) ;'
  const { profile, allows } = await sandboxOf('/Users/u', false, [folder])
  expect(profile).not.toMatch(/\/srv|\/Users|\(\?/)
  expect(allows('file-read*', `${folder}/key`)).toBe(false)
})
