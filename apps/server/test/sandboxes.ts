/**
 * In place of the remote desktop's provider: one machine, whose disk is a temporary folder and whose processes, X server
 * included, live in namespaces of their own. Of the desktop environment and the live view there are only the names.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'
import { DISPLAY, type Sandbox, type Sandboxes } from '#computer/remote/sandboxes.ts'
import { temporaryFolder } from './config.ts'
import { lacks } from './programs.ts'

const PROGRAMS = ['bwrap', 'nsenter', 'Xvfb', 'xdotool', 'xmodmap', 'scrot', 'pgrep', 'python3']

/** For `test.skipIf`. Only root may enter the machine. */
export function lacksSandboxes(...otherPrograms: string[]): boolean {
  // Without root this is true before `lacks` is called, so the tests are skipped even where
  // missing programs would be an error.
  return process.getuid?.() !== 0 || lacks(...PROGRAMS, ...otherPrograms)
}

/**
 * `labelled` says that the machine was created, `machine` that it is running. The disk outlives a
 * pause while the processes do not, so `resume` boots afresh over the same files.
 */
export function localSandboxes(): Sandboxes & { sandbox: Sandbox } {
  const disk = temporaryFolder()
  const own = ['workspace', 'tmp', 'opt']
  for (const folder of own) mkdirSync(join(disk, folder))
  // The shell loops instead of turning into `sleep`, so the process keeps the script's name, by
  // which `pgrep -x` finds it.
  const idle = 'while sleep 1; do :; done'
  for (const [name, script] of Object.entries({ startxfce4: 'exec xfwm4', xfwm4: idle, x11vnc: idle })) {
    writeFileSync(join(disk, 'opt', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  }
  let labelled: string | undefined
  let machine: { bwrap: ChildProcess; pid: number } | undefined

  async function boot(): Promise<Sandbox> {
    if (machine) return sandbox
    const args = [
      ...['--unshare-pid', '--unshare-net', '--unshare-ipc', '--die-with-parent', '--proc', '/proc', '--dev', '/dev'],
      ...['/usr', '/etc', '/bin', '/lib', '/lib64'].flatMap((folder) => ['--ro-bind-try', folder, folder]),
      ...own.flatMap((folder) => ['--bind', join(disk, folder), `/${folder}`]),
      ...['--info-fd', '3', 'sh', '-c', 'echo up; exec sleep infinity'],
    ]
    const bwrap = spawn('bwrap', args, { stdio: ['ignore', 'pipe', 'inherit', 'pipe'] })
    // The info pipe gives the process id as the host sees it. The line "up" shows that the shell
    // runs inside the finished mounts, so there is something to enter.
    const [info] = await Promise.all([json(Object(bwrap.stdio[3])), once(Object(bwrap.stdout), 'data')])
    machine = { bwrap, pid: Object(info)['child-pid'] }
    return sandbox
  }

  async function pause(): Promise<void> {
    if (!machine) return
    const { bwrap, pid } = machine
    // Cleared before the wait, so a second `pause` meanwhile returns at once instead of killing
    // the same process id again.
    machine = undefined
    // This is the first process of its own pid namespace, so the kernel ends all the others in
    // there with it.
    process.kill(pid, 'SIGKILL')
    await once(bwrap, 'exit')
  }
  onTestFinished(pause)

  const sandbox: Sandbox = {
    id: 'local',
    async run(script, { input = '', stdout, stderr, signal }) {
      // Joins the namespaces of the machine's process and takes over its root and working
      // directory, so paths in the script are the machine's.
      const args = ['-t', `${machine?.pid}`, '--all', '--preserve-credentials', '-r', '-w', 'bash', '-c', script]
      const child = spawn('nsenter', args, { env: { PATH: '/opt:/usr/bin:/bin', HOME: '/tmp', DISPLAY } })
      child.stdout.on('data', stdout)
      child.stderr.on('data', stderr)
      // A script may end without reading its input. The listener keeps the failed write from
      // ending the test process.
      child.stdin.on('error', () => {}).write(input)
      // Unlike `exit`, `close` waits until the output has been read to its end, which needs every
      // process holding the pipes to be gone.
      return (await once(child, 'close', { signal }))[0]
    },
    async openView() {
      const deaf = { stdout() {}, stderr() {}, signal: new AbortController().signal }
      // The redirections keep the background process off the pipes, or `run` would wait for it as
      // well.
      await sandbox.run('setsid x11vnc </dev/null >/dev/null 2>&1 & until pgrep -x x11vnc; do sleep 0.1; done', deaf)
      return `https://view.example/?password=${randomUUID()}`
    },
  }

  return {
    sandbox,
    // Labels are compared as JSON text, so the order of their keys counts. A paused machine is
    // still found, with `running` false.
    find: async (labels) => (JSON.stringify(labels) === labelled ? { id: sandbox.id, running: !!machine } : undefined),
    create(labels) {
      if (labelled) throw new Error('There is a machine already')
      // Set before the boot, so another `create` is refused even while the first is under way.
      labelled = JSON.stringify(labels)
      return boot()
    },
    resume: boot,
    pause,
  }
}
