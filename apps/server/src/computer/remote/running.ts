/** Commands and files in a remote computer, whichever provider starts its programs. */
import { readFile } from 'node:fs/promises'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type CommandResult, commandResult, REFUSED, type RunningComputer } from '../service/backend.ts'
import { WORKSPACE } from '../service/remote.ts'

/** Runs a program. At the time limit or the signal it stops listening: the program itself may run on. */
type Run = (argv: string[], options: RunOptions) => Promise<CommandResult>

export interface RunOptions {
  timeoutMs: number
  /** The program may never be told where its input ends. */
  input?: string
  outputLimit?: number
  signal?: AbortSignal
}

/** Time for `timeout` in the computer to end a program, and for its exit code to arrive. */
const MARGIN_MS = 5000
/** What `timeout` exits with: after asking the program to end, and after having to kill it. */
const TIMEOUT_EXIT_CODES = [124, 137]
/**
 * All that a caller gives arrives as an argument, none of it in the script. After a `chmod -R 644 .` no command could
 * enter the workspace ever again, not even one to undo it.
 */
const IN_FOLDER = `[ -x ${WORKSPACE} ] || chmod u+x ${WORKSPACE}
cd -- "$1" 2>/dev/null || { echo "$2" >&2; exit ${REFUSED}; }; shift 2; exec "$@"`

export function runningComputer(run: Run, stop: () => Promise<void>): RunningComputer {
  return {
    async exec(command, cwd, signal, { timeoutMs }) {
      // No argument can hold one, and a failure to start would count as an interruption and stop the computer.
      if (command.includes('\0')) return commandResult({ exitCode: REFUSED, stderr: zhCN.computerErrors.nulInCommand })
      const limited = within(timeoutMs / 1000, ['bash', '-c', command])
      const argv = ['bash', '-c', IN_FOLDER, 'bash', cwd, zhCN.computerErrors.noCwd, ...limited]
      const began = performance.now()
      const result = await run(argv, { timeoutMs: timeoutMs + MARGIN_MS, signal })
      // What the command has started may outlive it, so the computer must be stopped. Not for a mere `exit 124`.
      const ranOut = performance.now() - began >= timeoutMs && TIMEOUT_EXIT_CODES.includes(result.exitCode ?? 0)
      return { ...result, timedOut: result.timedOut || ranOut }
    },

    async file(request, seconds, outputLimit) {
      const program = await readFile(new URL('files.py', import.meta.url), 'utf8')
      // -I: a json.py in the workspace must not take the place of Python's own.
      const argv = within(seconds, ['python3', '-I', '-X', 'utf8', '-c', program])
      return run(argv, { input: `${request}\n`, timeoutMs: seconds * 1000 + MARGIN_MS, outputLimit })
    },

    stop,
  }
}

function within(seconds: number, argv: string[]): string[] {
  return ['timeout', '--kill-after=2', String(seconds), ...argv]
}
