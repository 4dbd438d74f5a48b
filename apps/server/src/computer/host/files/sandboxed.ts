/**
 * Every file request is carried out inside the sandbox, by a process of its own. The operations judge a path and then
 * use it by name, and an agent's command may exchange a folder for a link in between: only the system itself can keep
 * them out of what is hidden.
 */
import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { nodeEnvironment } from '#core/util/environment.ts'
import { isFolder } from '#core/util/paths.ts'
import type { FileRequest } from '../../service/file-request.ts'
import { type HostAccess, HostPathError, hostPath, withRealPaths } from '../paths.ts'
import type { Sandbox } from '../sandbox-darwin.ts'
import type { DarwinPrograms } from '../shell-darwin.ts'

/** What `program.ts` reads, and what it prints. */
export interface FileOrder {
  request: FileRequest
  access: HostAccess
  programs: DarwinPrograms
}
export type FileAnswer = { answer: object } | { refusal: string }

interface SandboxedFiles extends Omit<FileOrder, 'request'> {
  sandbox: Sandbox
}

const PROGRAM = join(import.meta.dirname, 'program.ts')
/** Far more than 2 GB need. What never ends, like a disk that has gone, would keep the server from stopping. */
const TIME_MS = 600_000
/** A small GIF is answered as it is, and may have many pictures. */
const MAX_ANSWER_BYTES = 64 * 1024 * 1024

/** Fails with a `HostPathError`, or as the process does. */
export async function fileInSandbox(request: FileRequest, { sandbox, access, programs }: SandboxedFiles) {
  // Inside, a hidden place that is a link doesn't tell where it leads.
  const seen = { ...access, protected: await withRealPaths(access.protected) }
  const order: FileOrder = { request, access: seen, programs }
  const program = { file: process.execPath, args: [PROGRAM] }
  const { file, args } = await sandbox(program, { relaxed: needsRoom(request, access.home) })
  const running = promisify(execFile)(file, args, {
    env: nodeEnvironment(),
    cwd: '/',
    timeout: TIME_MS,
    killSignal: 'SIGKILL',
    maxBuffer: MAX_ANSWER_BYTES,
  })
  running.child.stdin?.on('error', () => {}).end(JSON.stringify(order))
  const answer: FileAnswer = JSON.parse((await running).stdout)
  if ('refusal' in answer) throw new HostPathError(answer.refusal)
  return answer.answer
}

const TAKE_FOLDERS: FileRequest['operation'][] = [
  'copy',
  'move',
  'rename',
  'delete_directory',
  'delete_empty_directory',
]

/** An empty folder runs nothing, and the ordinary sandbox refuses to make "~/.config", in which git's files run later. */
const MAKE_FOLDERS: FileRequest['operation'][] = ['mkdir', 'create_directory']

/** A folder may hold what runs later, as a repository does, and a disk's own Trash lies outside the roots. */
function needsRoom({ operation, path }: FileRequest, home: string): boolean {
  if (operation === 'trash' || MAKE_FOLDERS.includes(operation)) return true
  return TAKE_FOLDERS.includes(operation) && isFolder(hostPath(path, home))
}
