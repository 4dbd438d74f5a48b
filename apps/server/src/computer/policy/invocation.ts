/** Which program a simple command really runs, behind its assignments, keywords and wrappers. */
import { basename } from 'node:path'

export interface Invocation {
  /** The program's name without its folder, in lower case: the Mac's volumes ignore case. Empty when none is run. */
  program: string
  args: string[]
}

/** The commands that run another, each with its options that take the next word as their value. */
const WRAPPERS = new Map(
  Object.entries({
    sudo: '-u -g -C -c -h -p -r -U -T -D',
    doas: '-u -C',
    exec: '-a',
    nice: '-n',
    time: '-o',
    env: '-u -P -C',
    caffeinate: '-t -w',
    arch: '-arch -d -e',
    xargs: '-n -L -I -P -s -E -d -a -J -R -S',
    command: '',
    builtin: '',
    nohup: '',
    noglob: '',
    nocorrect: '',
    '-': '',
  }).map(([wrapper, options]) => [wrapper, options.split(' ')]),
)

const KEYWORDS = new Set('if then elif else fi do done while until for case esac select coproc { } ! ]]'.split(' '))
const KEYWORDS_WITH_OPERAND = new Set(['function', 'repeat'])

export function invocationOf(words: readonly string[]): Invocation {
  const rest = [...words]
  let wrapper: string | undefined
  for (let word = rest.shift(); word !== undefined; word = rest.shift()) {
    if (/^[A-Za-z_]\w*=/.test(word)) continue
    // In zsh `=rm` is the path of rm.
    const program = basename(word.replace(/^=/, '')).toLowerCase()
    if (wrapper && (/^-./.test(word) || (wrapper === 'env' && word === '-'))) {
      if (WRAPPERS.get(wrapper)?.includes(word)) rest.shift()
    } else if (!wrapper && word === '[[') rest.splice(0, rest.includes(']]') ? rest.indexOf(']]') : rest.length)
    else if (!wrapper && KEYWORDS_WITH_OPERAND.has(word)) rest.shift()
    else if (WRAPPERS.has(program)) wrapper = program
    else if (wrapper || !KEYWORDS.has(word)) return { program, args: rest }
  }
  return { program: '', args: [] }
}

export function isOperand(arg: string): boolean {
  return !arg.startsWith('-')
}
