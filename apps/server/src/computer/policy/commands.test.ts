/*
 * Judges whole shell lines as text and compares the decisions with the expected ones. For the big
 * table, `verdictOn` sets up a home folder, asks `decideCommand` and turns the answer into a short
 * string, which has to equal the table's key. The later tests call `decideCommand` on huge lines,
 * or go through `hostCommandPolicy`, whose answer also holds the command to run. Expected reasons
 * are taken from the same `zhCN` texts that the policy uses, so a reworded text needs no change
 * here.
 */
import { symlinkSync } from 'node:fs'
import { expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { MAC_PROGRAMS, macHome } from '../../../test/mac/index.ts'
import { darwinShell } from '../host/shell-darwin.ts'
import { decideCommand, hostCommandPolicy } from './commands.ts'

// These lines are only judged. None of them is ever run.
function verdictOn(command: string): string {
  // The folders must exist, since `placeAfter` looks at the disk: `cd proj; rm -rf b*` leaves just
  // `proj` to judge, while after `cd missing` the home folder still counts.
  const { home, at } = macHome({ 'proj/build/': '', 'app/data/': '' })
  // A way back to the home folder from below it, so that `rm -rf proj/up/` has to be denied.
  symlinkSync(home, at('proj/up'))
  const decided = decideCommand(command, {
    home,
    cwd: home,
    roots: [...darwinShell().dangerousRoots(home), at('app/data')],
  })
  // Finds the key of the reason by its text, so two policy texts must not be the same: the first
  // key would win.
  const reason = 'reason' in decided && Object.entries(zhCN.policy).find(([, text]) => text === decided.reason)?.[0]
  return reason ? `${decided.decision} ${reason}` : decided.decision
}

/**
 * Each key is a result of `verdictOn`, such as "deny sip" or "trash". Where a line breaks several
 * rules, a denial beats an earlier question, as in `mas purchase 1; echo $(csrutil disable`;
 * between two questions the first wins. In `make && cd proj; rm -rf *` a failing `make` skips the
 * `cd`, so the removal is judged in the home folder too.
 */
const VERDICTS = {
  'deny sip': [
    'csrutil disable',
    '/usr/bin/SUDO -u admin -- env -u X A=1 nice -n 5 /usr/bin/CSRUTIL clear',
    'if [[ -f a ]]; then c"srut"il disable; fi',
    'repeat 2 csrutil disable',
    '=csrutil disable',
    'echo "$(csrutil disable)"',
    'echo `csrutil disable`',
    'diff <(csrutil disable) a',
    'find . -name a -exec csrutil disable \\;',
    'csrutil disable&>/dev/null',
    '>log 2>&1 csrutil disable>>log',
    `zsh -lc "sh -c 'csrutil disable'"`,
    'mas purchase 1; echo $(csrutil disable',
  ],
  'deny gatekeeper': ['spctl --master-disable'],
  'deny keychain': ["bash -lc 'security dump-keychain -d'"],
  'deny disk': [
    'sudo -u admin diskutil eraseDisk APFS X disk4',
    'diskutil apfs deleteContainer disk3',
    'dd if=a of=/dev/rdisk2',
    'newfs_apfs disk2',
  ],
  'confirm security': [
    'defaults write com.apple.LaunchServices LSQuarantine -bool false',
    'xattr -dr com.apple.metadata App.app',
    'xattr -w com.apple.quarantine x f',
    'sudo security add-trusted-cert -d cert.pem; mas purchase 1',
  ],
  'confirm payment': ['sh -c "mas purchase 497799835"'],
  'deny removeRoot': [
    ...['rm -rf ~', 'rm -rf "$HOME"', 'rm -rf /', 'rm -rf /Us*', 'rm -rf *', 'rm -rf ~/LIBRARY', 'rm -r app'],
    ...['rm -rf /tmp/*', 'rm -rf /tmp/x/..', 'rm -rf proj/up/', 'cd / && rm -rf tmp', 'cd proj; cd; rm -rf .*'],
    ...["find . -name '*.log' -delete", 'find / -exec /bin/rm {} +', 'find proj/build ~ -delete', 'find -L ~ -delete'],
    // What an ordinary script holds must not hide the removal.
    "# don't keep it\nrm -rf ~",
    "ls # don't\nrm -rf ~",
    "cat <<EOF\ndon't\nEOF\nrm -rf ~",
    "cat <<-'EOF' >a\n\tdon't\n\tEOF\nrm -rf ~",
    "git commit -m \"$(cat <<'EOF'\ndon't :)\nEOF\n)\"; rm -rf ~",
    'bash <<EOF\nrm -rf ~\nEOF',
    'make && \\\n rm -rf ~',
    "echo $'don\\'t'; rm -rf ~",
    'echo a#b $# `echo #`; ls (#i)a; rm -rf ~',
    'echo 你好　#话题; rm -rf ~',
    'echo $((1 << 2))\nrm -rf ~',
    `bash -c 'grep "#" a; rm -rf ~'`,
    'bash -c "grep \\"#\\" a \\#; rm -rf ~"',
    "bash -c 'rm -rf \\\n ~'",
    "bash -c $'ls\\nrm -rf ~'",
    ...['echo ""#; rm -rf ~', 'rm -rf *>log', '2>/dev/null rm -rf ~', '<<<a rm -rf ~', 'rm a<1-5> ~', 'rm >$(a) -r ~'],
    ...['rm -rf {*,.*}', 'rm -rf ~/{old,Library}'],
    // Other names of the home folder, and of the current one.
    ...['rm -rf "$PWD"/*', 'rm -rf "$(pwd)"/*', 'find `pwd` -delete', `rm -rf "\${PWD:?}/"*`, 'cd "$PWD" && rm -rf *'],
    ...[`cd proj && rm -rf "\${HOME:?}"/*`, `rm -rf "\${HOME:?not set}/Library"`],
    ...['cd proj && pushd ~ && rm -rf *', 'pushd proj && make && popd && rm -rf *'],
    // A `cd` that doesn't hold.
    'cd missing && (make); rm -rf *',
    'make && cd proj; rm -rf *',
    'make || cd proj; rm -rf *',
    'cd proj; mkdir new && cd new && cd ~; rm -rf *',
    'cd proj; cd >/dev/null; sh -c "rm -rf *"',
    'cd missing; rm -rf *',
    'cd missing && make\nrm -rf *',
    'cd missing || rm -rf *',
    '(cd proj && make); rm -rf *',
    'echo $(cd proj; pwd); rm -rf *',
    'cd proj & rm -rf *',
    'cat <<EOF\ncd proj\nEOF\nrm -rf *',
  ],
  trash: ['rm -rf /tmp/build', 'rm -i a "my file.txt"', 'rm ~/*.txt'],
  allow: [
    ...["echo 'csrutil disable'", 'csrutil status', 'xattr -l file', 'defaults read com.apple.alf', 'ls # ; rm -rf ~'],
    ...['ls | xargs rm', 'rm -rf proj/build && echo done', 'find proj -name "*" -delete', 'find . -name a', '', '"'],
    ...['cd proj; rm -rf b*', 'cd proj/build 2>&1 && rm -rf *', 'mkdir new && cd new && rm -rf *'],
    ...['cd proj || exit; rm -rf *', 'cd proj && make && cd build; rm -rf *', 'cd new && (make; rm -rf *) && rm -rf *'],
    ...['rm -f a{,.bak} {,b}', `sh -c 'echo "a; csrutil disable"'`],
    ...['cd proj && rm -rf "$PWD"/*', 'rm -rf "$(cd proj; pwd)"/*', `rm -rf "\${HOME:?}"/proj`, 'rm -rf "$PWDS"'],
  ],
}

test.each(Object.entries(VERDICTS))('%s', (verdict, commands) => {
  // A soft failure lets the loop go on, so one run shows each misjudged line by its text.
  for (const command of commands) expect.soft(verdictOn(command), command).toBe(verdict)
})

/**
 * Marks in rising order, then their ends in reverse, put each document inside the one before, far
 * beyond `MAX_DOCUMENT_DEPTH`.
 */
const MARKS = Array.from({ length: 3000 }, (_, at) => `E${at}\n`)

test.each([
  ['commands of find', 'find proj -exec '.repeat(2000)],
  ['here-documents', `<<${MARKS.join('<<')}${MARKS.toReversed().join('')}`],
  ['long paths in braces', `${'pushd .;'.repeat(16)}rm ${'a/'.repeat(20_000)}{${'a,'.repeat(20_000)}}; `],
  ['stars', `rm ~/${'*?'.repeat(25)}x; `],
])('a line of many %s is judged at once', (_, start) => {
  const { home } = macHome()
  // The 80-letter name holds no "x", so the pattern of stars fails on it after many possible
  // splits. Were it to match, the earlier `rm` would give `removeRoot` as the reason.
  const context = { home, cwd: home, roots: [`${home}/${'long'.repeat(20)}`] }
  // The denied command comes last, so this answer also shows that the long start hid nothing.
  expect(decideCommand(`${start}csrutil disable`, context)).toEqual({ decision: 'deny', reason: zhCN.policy.sip })
})

test('a home that is a link to another disk is known there too', () => {
  const { home, at } = macHome({ 'disk/Library/': '' })
  symlinkSync(at('disk'), at('link'))
  // Home is given by way of the link and the working folder by its real path, so comparing the two
  // as text would not match them.
  const policy = hostCommandPolicy(darwinShell(MAC_PROGRAMS), `${home}/link`)
  for (const command of ['rm -rf *; ls', 'rm -r Library']) {
    expect(policy.decide(command, at('disk'))).toEqual({ decision: 'deny', reason: zhCN.policy.removeRoot })
  }
})

test('a plain removal becomes a move to the Trash, and is refused where there is no program for that', () => {
  const decide = (trash: string, command: string) =>
    hostCommandPolicy(darwinShell({ ...MAC_PROGRAMS, trash }), '/Users/u', ['/srv/data']).decide(command, '/Users/u')
  // Both paths come out absolute, and the apostrophe closes the quotes, stands escaped and opens
  // them again. The message follows `&&`, so it is printed after a successful move.
  expect(decide(MAC_PROGRAMS.trash, `rm -rf ~/old "it's"`)).toEqual({
    decision: 'allow',
    run: `${MAC_PROGRAMS.trash} '/Users/u/old' '/Users/u/it'\\''s' && printf '%s\\n' '${zhCN.computerHost.trashed}'`,
  })
  // A line with a second command is not rewritten.
  expect(decide(MAC_PROGRAMS.trash, 'rm a; ls')).toEqual({ decision: 'allow', run: 'rm a; ls' })
  // `/srv` is no root itself but holds the extra root `/srv/data`.
  expect(decide(MAC_PROGRAMS.trash, 'rm -r /srv')).toEqual({ decision: 'deny', reason: zhCN.policy.removeRoot })
  expect(decide('/nowhere', 'rm a')).toEqual({ decision: 'deny', reason: zhCN.policy.noTrashCommand })
})
