/*
 * Checks how `rm` lines are read, against a home folder built anew for each case. `classifyRemove`
 * must either name exactly the paths for the Trash or decline with a kind, while `removeTargets`
 * lists existing paths for the approval card, even for lines that the first declines. Expected
 * paths are relative to the project folder, so "../notes" lies in the home folder.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { relative } from 'node:path'
import { expect, test } from 'vitest'
import { macHome } from '../../../test/mac/index.ts'
import { classifyRemove, removeTargets } from './remove.ts'

function project() {
  // Decomposed, the voiced kana take two characters each. A pattern typed in composed form must
  // still match the name.
  const asMacStores = 'カメラガイド.pdf'.normalize('NFD')
  const names = ['a.log', 'b.log', '.c.log', 'logs/old/', 'logs/x.txt', '../notes', '[2026]预算.xlsx', '2预算.xlsx']
  const { home, at } = macHome(Object.fromEntries([...names, asMacStores].map((name) => [`proj/${name}`, ''])))
  const cwd = at('proj')
  // The home folder is the only root, so removing it, or all that is in it, counts as dangerous.
  return { home, cwd, roots: [home], named: (paths: string[]) => paths.map((path) => relative(cwd, path)) }
}

// An array means a plan for the Trash with these paths, a string any other kind. Repeats stay:
// `*.*o*g` finds both logs, `*b*l*` finds "b.log" again, and `*g*g` adds nothing.
test.each<[string, string | string[]]>([
  ['/bin/rm -rf -v -- build ~/notes', ['build', '../notes']],
  [`rm "it's a.txt" 'say "hi"' 会议　记录`, ["it's a.txt", 'say "hi"', '会议　记录']],
  ["rm '~/notes' '~$draft.docx' '$HOME/notes'", ['~/notes', '~$draft.docx', '$HOME/notes']],
  ['rm *.log', ['a.log', 'b.log']],
  ['rm .*.log [b-c].log [^b].lo? z*', ['.c.log', 'b.log', 'a.log']],
  ['rm *.*o*g *b*l* *g*g', ['a.log', 'b.log', 'b.log']],
  ['rm -r logs/*/', ['logs/old']],
  ['rm カメラガ*.pdf b.log', ['カメラガイド.pdf'.normalize('NFD'), 'b.log']],
  ["rm '*.log'", ['*.log']],
  ['rm a\\ b\\(1\\).txt \\*.log \\[2026]*', ['a b(1).txt', '*.log', '[2026]预算.xlsx']],
  ['rm ./a.log .//b.log ./-x ./logs/x*', ['a.log', 'b.log', '-x', 'logs/x.txt']],
  [
    `rm $HOME/x "$HOME/a b" "$HOME"/'c d' \${HOME}/y "$HOME/proj/"*.log`,
    ['../x', '../a b', '../c d', '../y', 'a.log', 'b.log'],
  ],
  [`rm \\~/notes \\$HOME/x '$HOME/x'`, ['~/notes', '$HOME/x', '$HOME/x']],
  ['rm -rf "$HOME"', 'dangerous'],
  [`rm "[2026]预算?.xlsx" lo'gs/'x.*`, ['[2026]预算?.xlsx', 'logs/x.txt']],
  ["rm '[a]'* [']'a].log", 'complex'],
  ['rm [\\!a].log', 'complex'],
  ['rm logs/* ~/notes', ['logs/x.txt', '../notes']],
  ['rm logs/o*', 'complex'],
  ['rm -d logs', 'complex'],
  ['rm -d logs/old', ['logs/old']],
  ['rm -rf ~/*', 'dangerous'],
  ['rm ../x ..', 'dangerous'],
  ['rm -rf ~/.Trash/*', 'complex'],
  ['rm -rf ~/.trash/old "$HOME/.Trash/a b"', 'complex'],
  ['rm -rf ~/.Trash/old ~/notes', ['../.Trash/old', '../notes']],
  ['rm -rf ~/.Trash', ['../.Trash']],
  ['ls -l', 'none'],
])('%s', (line, expected) => {
  const context = project()
  const removal = classifyRemove(line, context)
  expect(removal.kind === 'trash' ? context.named(removal.paths) : removal.kind).toEqual(expected)
})

test('what a link in the Trash leads to still moves there', () => {
  const { home, ...context } = project()
  mkdirSync(`${home}/.Trash`, { recursive: true })
  symlinkSync(`${home}/proj`, `${home}/.Trash/link`)
  const kindOf = (line: string) => classifyRemove(line, { home, ...context }).kind
  // Only the parent folder's links are followed. The parent of "link/a.log" is really the project,
  // but that of "link" is the Trash itself.
  expect([kindOf('rm ~/.Trash/link/a.log'), kindOf('rm ~/.Trash/link')]).toEqual(['trash', 'complex'])
})

test('what only the shell can tell is never rewritten', () => {
  const context = project()
  // `rm ../x` is merely complex, whereas `rm ../x ..` above is dangerous, because roots are looked
  // for before the operands are read in full.
  const lines = [
    ...['rm -rf', 'rm -P x', 'rm -- -x', 'rm x -f', 'rm ../x', 'rm ~bob/x', 'rm */x', "rm ''", 'rm "a'],
    ...['rm x; ls', 'rm a\nb', 'rm "$X"', 'rm {a,b}', 'rm [[:alpha:]].log', 'RM x', 'echo rm'],
    ...['rm -rf ./', 'rm -r ././', 'rm -r logs/.', 'rm ./../x', 'rm \\-x', 'rm a\\', 'rm a\\\nb', 'rm a\\ $HOME/x'],
    ...['rm a$HOME/x', 'rm $HOMES/x', 'rm "$HOME"x', 'rm "a $HOME/x"', "rm 'a '$HOME/x"],
  ]
  // Soft, so that one failing line doesn't hide the rest; the line serves as the message.
  for (const line of lines) expect.soft(classifyRemove(line, context), line).toEqual({ kind: 'complex' })
})

// An empty list means a removal without existing targets, `undefined` no removal at all. In the
// third case "missing" and `$X` drop out, and "a.log" is listed once.
test.each([
  ['ls *.log | xargs rm', ['a.log', 'b.log']],
  ["find . -name 'a*' -delete", ['a.log']],
  ['rm -f a.log missing a.log $X && rmdir logs/*/ ~/notes', ['a.log', 'logs/old', '../notes']],
  ["rm '~/notes'", []],
  ['rm "[2026]预算.xlsx"', ['[2026]预算.xlsx']],
  ['cat a.log', undefined],
])('the card of %s lists %j', (line, expected) => {
  const { home, cwd, named } = project()
  const targets = removeTargets(line, cwd, home)
  expect(targets && named(targets)).toEqual(expected)
})
