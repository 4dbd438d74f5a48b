/**
 * Every file request is carried out inside the sandbox, by a process of its own. The operations judge a path and then
 * use it by name, and an agent's command may exchange a folder for a link in between: only the system itself can keep
 * them out of what is hidden.
 */
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { isFolder, isWithin, realOrSame } from '#core/util/paths.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { FileRequest } from '../../service/file-request.ts'
import { type HostAccess, HostPathError, hostPath, withRealPaths } from '../paths.ts'
import type { Sandbox } from '../sandbox-darwin.ts'
import type { Program } from '../shell.ts'
import type { DarwinPrograms } from '../shell-darwin.ts'
import { FileProcess } from './process.ts'

/** What `program.ts` reads, and what it prints, each on one line. */
export interface FileOrder {
  request: FileRequest
  access: HostAccess
  programs: DarwinPrograms
}
export type FileAnswer = { answer: object } | { refusal: string }

interface FileServices extends Omit<FileOrder, 'request'> {
  sandbox: Sandbox
}

interface Kept {
  program: Program
  process: FileProcess
}

const PROGRAM = join(import.meta.dirname, 'program.ts')

/** The protected place in which this very program lies, so that no sandbox can run it. */
export async function placeHidingProgram({ protected: places }: Pick<HostAccess, 'protected'>) {
  const program = await realOrSame(PROGRAM)
  return (await withRealPaths(places)).find((place) => isWithin(place, program))
}

export class SandboxedFiles {
  readonly #services: FileServices
  /** One process for each kind of sandbox, and one request at a time for each. */
  readonly #kept = new Map<'limited' | 'relaxed', Kept>()
  readonly #queues = new SerialQueues()

  constructor(services: FileServices) {
    this.#services = services
  }

  /** Fails with a `HostPathError`, or as the process does. */
  async request(request: FileRequest): Promise<object> {
    const { access, programs } = this.#services
    const hidden = await placeHidingProgram(access)
    if (hidden) throw new HostPathError(zhCN.computerHost.programHidden(hidden))
    const kind = needsRoom(request, access.home) ? 'relaxed' : 'limited'
    const printed = await this.#queues.run(kind, async () => {
      // Inside, a hidden place that is a link doesn't tell where it leads.
      const seen = { ...access, protected: await withRealPaths(access.protected) }
      const order: FileOrder = { request, access: seen, programs }
      return (await this.#process(kind)).ask(JSON.stringify(order))
    })
    const answer: FileAnswer = JSON.parse(printed)
    if ('refusal' in answer) throw new HostPathError(answer.refusal)
    return answer.answer
  }

  /** Lets the processes end. Another request would start them again. */
  close(): void {
    for (const { process } of this.#kept.values()) process.close()
  }

  /** A new one when the last has ended, and when a hidden place has moved since: a sandbox never changes. */
  async #process(kind: 'limited' | 'relaxed'): Promise<FileProcess> {
    const node = { file: process.execPath, args: [PROGRAM] }
    const program = await this.#services.sandbox(node, { relaxed: kind === 'relaxed' })
    const kept = this.#kept.get(kind)
    if (kept && !kept.process.ended && isDeepStrictEqual(kept.program, program)) return kept.process
    kept?.process.close()
    const started = new FileProcess(program)
    this.#kept.set(kind, { program, process: started })
    return started
  }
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
