/** The shell on Chromium as a child process. The tests and `npm run smoke` share this: it imports no test runner. */
import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'

export class ShellProcess {
  /** Standard output and error so far. */
  output = ''
  /** The exit code, or null when a signal ended the process. */
  readonly exited: Promise<number | null>
  readonly #child: ChildProcess

  /** Nothing is inherited but PATH. `home` takes all that the process writes, its temporary files too. */
  constructor(home: string, args: string[] = [], env: Record<string, string> = {}) {
    this.#child = fork(join(import.meta.dirname, 'chromium/start.ts'), args, {
      env: { PATH: process.env.PATH, HOME: home, TMPDIR: home, ...env },
      execArgv: [],
      silent: true,
    })
    this.exited = new Promise((resolve) => this.#child.once('close', resolve))
    for (const stream of [this.#child.stdout, this.#child.stderr]) {
      stream?.setEncoding('utf8').on('data', (chunk: string) => {
        this.output += chunk
      })
    }
  }

  /** The rest of each line that begins so. */
  said(start: string): string[] {
    return this.output.split('\n').flatMap((line) => (line.startsWith(start) ? line.slice(start.length).trim() : []))
  }

  /** Runs a script in the main window's page. One at a time. */
  async evaluate(script: string): Promise<unknown> {
    this.#child.send(script)
    const [{ value, error }] = await once(this.#child, 'message')
    if (error) throw new Error(error)
    return value
  }

  /** As when the terminal is closed, or the program that read the output has ended. */
  stopReading(): void {
    this.#child.stdout?.destroy()
    this.#child.stderr?.destroy()
  }

  stop(signal: NodeJS.Signals = 'SIGTERM'): Promise<number | null> {
    this.#child.kill(signal)
    return this.exited
  }
}
