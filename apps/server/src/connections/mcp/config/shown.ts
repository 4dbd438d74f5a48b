/**
 * An entry as users and models may see it. Users agree to what it starts, which a stranger may have written to look like
 * a key. So keys are hidden only where nothing else can stand.
 */
import { basename } from 'node:path'
import { maskText } from '#core/log/index.ts'
import { REFERENCE, referenceTo } from '#core/secrets/notation.ts'
import { isSecretField, isSecretVariable } from '#core/secrets/secret-names.ts'
import { protectConfig } from '#core/secrets/server-config.ts'
import { isLocal, type LocalEntry, type McpEntry, runsPackage } from './entries.ts'

const HIDDEN = 'hidden'

/** Options behind which a program's own text stands, as in `sh -c`, `node -e` and `cmd /c`. */
const TAKES_CODE = /^(?:-[a-z]{0,3}c|-p?e|-p|--eval|--print|\/c)$/i
/** Such an option and its text in one argument. */
const IS_CODE = /^(?:--eval=|--print=|-[ce].*[\s"'`$;|&()])/s
const ASSIGNED_KEY = /(?<![\w-])(-*[A-Za-z_][\w-]*)=(["']?)[\w.+/-]+={0,2}\2(?=[\s"';&|)]|$)/g

/** The sign-in in a package's address, as in "git+https://me:key@host/notes". */
const ADDRESS_ACCESS = /(?<=:\/\/)[^/@]+(?=@)/
const CONTAINERS = /^(?:docker|podman)\b/
const SUBCOMMAND = /^(?:run|exec|x|dlx|tool)$/
/** Options whose value isn't the next argument. */
const SWITCH = /^(?:-[yqit]+|--(?:yes|quiet|rm|init|interactive|tty)?|-.*=.*)$/s

/** References stay: they show which of the user's saved keys the server would get. */
export async function withoutKeys(entry: McpEntry): Promise<McpEntry> {
  const shown = await protectConfig(entry, async () => HIDDEN)
  if (!isLocal(shown) || !isLocal(entry)) return shown
  const env = Object.entries(shown.env).map(([name, value]) => [
    name,
    isSecretVariable(name) && !REFERENCE.test(value) ? referenceTo(HIDDEN) : value,
  ])
  return { ...shown, args: shownArguments(entry, shown.args), env: Object.fromEntries(env) }
}

function shownArguments({ command, args }: LocalEntry, withoutKeys: readonly string[]): string[] {
  const words = [command, ...args]
  const runner = words.findIndex(runsPackage)
  const behindPackage = runner < 0 ? 0 : endOfPackage(args, runner)
  const inContainer = CONTAINERS.test(basename(words[runner] ?? ''))
  return withoutKeys.map((shown, index) => {
    const [arg = '', previous = ''] = [args[index], args[index - 1]]
    if (index < behindPackage && shown === referenceTo(HIDDEN)) return arg.replace(ADDRESS_ACCESS, () => shown)
    // `docker run -e` takes a variable, and `deno eval` its options before the code.
    const isCode =
      ((IS_CODE.test(arg) || TAKES_CODE.test(previous)) && !(inContainer && index < behindPackage)) ||
      args.slice(0, index).includes('eval')
    return isCode ? codeWithoutKeys(arg) : shown
  })
}

/**
 * How many arguments there are up to the package, which is the first plain one. An unknown option's value may be it as
 * well as what follows.
 */
function endOfPackage(args: readonly string[], start: number): number {
  const certain = args.findIndex((arg, index) => {
    const option = index > start && args[index - 1]?.startsWith('-') && !SWITCH.test(args[index - 1] ?? '')
    return index >= start && !arg.startsWith('-') && !SUBCOMMAND.test(arg) && !option
  })
  return certain < 0 ? args.length : certain + 1
}

function codeWithoutKeys(code: string): string {
  const hide = (secret: string) => (isPackageIn(code, secret) ? secret : referenceTo(HIDDEN))
  return maskText(code, hide).replace(ASSIGNED_KEY, (found, name: string) =>
    isSecretField(name) || isSecretVariable(name) ? `${name}=${referenceTo(HIDDEN)}` : found,
  )
}

/** Whether the code runs a package of that name, as in `sh -c 'npx -y sk-notes'`. */
function isPackageIn(code: string, secret: string): boolean {
  const before =
    code
      .slice(0, code.indexOf(secret))
      .split(/[;&|\n]/)
      .at(-1) ?? ''
  const words = before.trim().split(/\s+/)
  const runner = words.findIndex(runsPackage)
  return runner >= 0 && endOfPackage([...words, secret], runner + 1) > words.length
}
