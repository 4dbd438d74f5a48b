/** What a page may do with the user's files. It opens documents only: opening anything else may run it. */
import { mkdir, realpath, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { extname, join, parse } from 'node:path'
import { hasCode } from '@assistant/server/core/util/error-code'
import { isWithin } from '@assistant/server/core/util/paths'
import { createFile } from '@assistant/server/core/util/private-file'
import { headBytes } from '@assistant/server/core/util/text'
import type { Dialogs, ParentWindow, SystemShell } from '../framework.ts'

const MAX_NAME_BYTES = 255

type Opener = Pick<SystemShell, 'openPath'>

const DOCUMENT_TYPES = new Set(
  'ppt pptx key odp xls xlsx csv numbers ods doc docx pages odt rtf pdf html htm txt md'.split(' '),
)

/** Nothing when the user cancels. */
export async function chooseFolder(dialogs: Dialogs, parent: ParentWindow): Promise<string | undefined> {
  const { canceled, filePaths } = await dialogs.showOpenDialog(parent, { properties: ['openDirectory'] })
  return canceled ? undefined : filePaths[0]
}

export async function openMcpConfig(dataDir: string, shell: Opener): Promise<void> {
  const path = join(dataDir, 'mcp.json')
  await createFile(path, '{"mcpServers":{}}\n')
  await open(path, shell)
}

/** `source` is a "~/" path, which opens in place, or an address, which is first downloaded as `name`. */
export async function openFile(source: string, name: string, storageDir: string, shell: Opener): Promise<void> {
  if (source.startsWith('~/')) {
    // The system opens what a link points to, whatever the link is called.
    const target = await realpath(checkedDocument(homePath(source))).catch((cause: unknown) => {
      throw new Error('文件打不开，可能已经移走、改名或删除了', { cause })
    })
    return open(checkedDocument(target), shell)
  }
  return open(await download(source, checkedDocument(name), join(storageDir, 'opened-files')), shell)
}

export async function saveFile(url: string, name: string, downloadsDir: string): Promise<void> {
  await download(url, name, downloadsDir)
}

export function showItemInFolder(path: string, shell: Pick<SystemShell, 'showItemInFolder'>): void {
  shell.showItemInFolder(homePath(path))
}

function homePath(text: string): string {
  const path = join(homedir(), text.slice(2))
  if (!text.startsWith('~/') || !isWithin(homedir(), path)) throw new Error('文件不在家目录内')
  return path
}

function checkedDocument(path: string): string {
  if (!DOCUMENT_TYPES.has(extname(path).slice(1).toLowerCase())) throw new Error('不支持打开此文件类型')
  return path
}

async function open(path: string, shell: Opener): Promise<void> {
  const complaint = await shell.openPath(path)
  if (complaint) throw new Error(complaint)
}

/** Never overwrites: a name that is taken gets a number. Answers the path written. */
async function download(url: string, wantedName: string, folder: string): Promise<string> {
  const response = await fetch(url)
  if (!response.ok) throw new Error(String(response.status))
  const content = await response.bytes()
  await mkdir(folder, { recursive: true })

  const { base } = parse(wantedName)
  for (let copy = 0; ; copy++) {
    const path = join(folder, nameOf(base, copy))
    try {
      await writeFile(path, content, { flag: 'wx' })
      return path
    } catch (error) {
      if (!hasCode(error, 'EEXIST')) throw error
    }
  }
}

/** The file's name with the copy's number, cut to what Linux takes: 255 bytes, which are 85 Chinese characters. */
function nameOf(base: string, copy: number): string {
  // What follows the last dot of a title, as in "2.5 版", may be as long and is no ending.
  const ending = /(?<=.)\.[a-z\d]{1,16}$/i.exec(base)?.[0] ?? ''
  const rest = (copy === 0 ? '' : ` (${copy})`) + ending
  return headBytes(base.slice(0, base.length - ending.length), MAX_NAME_BYTES - rest.length) + rest
}
