/** The tools that every provider has, each under a description of its own. */
import { posix } from 'node:path'
import { inTimeZone } from '@assistant/domain/date-time'
import { z } from 'zod'
import { fileOrName, shownForm } from '#chat/engine/conversation/tools/pdf.ts'
import { defineTool, type ToolDefinition } from '#chat/engine/tool.ts'
import { joined, noteOn, noteOnHidden, refuseGaps, withoutGaps } from '#chat/engine/written-back.ts'
import { AppError } from '#core/errors.ts'
import { head } from '#core/util/text.ts'
import { localTimeZone } from '#core/util/time.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { computerCommandSchema } from '../commands.ts'
import { computerPathSchema, computerWriteSchema, pdfImportSchema } from '../schemas.ts'
import type { ComputerSnapshot } from '../service.ts'
import { noteOnLost, refuseLostEnd } from './lost-text.ts'
import { type Toolkit, withPicture } from './toolkit.ts'

/** Files that only the user's own computer reads as text or shows. */
const NO_TEXT = /\.(docx?|xlsx?|pptx?|od[tsp]|pdf|zip|png|jpe?g|webp|gif|heic)$/i
const MAX_BRIEF_COMMANDS = 10
const MAX_BRIEF_LENGTH = 200

export const NO_PARAMETERS = z.object({})
export const longPath = z.string().trim().min(1).max(4096)
export const operationId = z.string().min(1).max(120)
export const keyedCommandSchema = computerCommandSchema.extend({ operationId })

export function statusTool({ computer, owner }: Toolkit, description: string): ToolDefinition {
  return defineTool({
    name: 'computer_status',
    description,
    parameters: NO_PARAMETERS,
    async execute() {
      const [state, runs] = await Promise.all([
        computer.snapshot(owner),
        computer.backgroundRuns(owner, MAX_BRIEF_COMMANDS),
      ])
      const background = runs.map((run) => onLocalClock({ ...run, command: brief(run.command) }))
      return { ...inBrief(state), ...(background.length > 0 && { background }) }
    },
  })
}

/** Most of these commands are other chats', and their whole output would drown the state that was asked for. */
export function inBrief({ commands, ...state }: ComputerSnapshot) {
  const latest = commands.slice(0, MAX_BRIEF_COMMANDS).map((receipt) => {
    const { command, stdout, stderr } = receipt
    return onLocalClock({ ...receipt, command: brief(command), stdout: brief(stdout), stderr: brief(stderr) })
  })
  return { ...state, commands: latest }
}

/** A model tells the hour as it stands, and our own times are in UTC. */
export const localTime = (time: string) => time && inTimeZone(time, localTimeZone())

/** What a command prints stays as it is. */
export function onLocalClock<Run extends { startedAt?: string; completedAt?: string }>(run: Run): Run {
  const { startedAt, completedAt } = run
  return {
    ...run,
    ...(startedAt && { startedAt: localTime(startedAt) }),
    ...(completedAt && { completedAt: localTime(completedAt) }),
  }
}

function brief(text: string): string {
  return text.length > MAX_BRIEF_LENGTH ? `${head(text, MAX_BRIEF_LENGTH)}…` : text
}

/** Runs once under its operation id. A later call gets the receipt of that time, and is told so. */
export async function executeOnce(
  { computer, owner, scope, signal }: Toolkit,
  { operationId, ...input }: z.output<typeof keyedCommandSchema>,
  options: { outside?: boolean } = {},
) {
  checkCommand(computer, input.command)
  const calledAt = new Date().toISOString()
  const key = { idempotencyKey: `${scope}:${operationId}`, signal }
  const receipt = await computer.execute(owner, input, { ...key, ...options })
  const message = joined(receipt.startedAt < calledAt && zhCN.remoteComputer.ranBefore, noteOn(input.command))
  // Later turns see only the start of this: there belongs what came out.
  return { message, ...onLocalClock({ ...receipt, command: brief(receipt.command) }) }
}

/** Fails for a command that would write a gap into a file. The model is only ever told of tools that it has. */
export function checkCommand({ provider }: Toolkit['computer'], command: string): void {
  const tools = provider.name === 'host' ? 'edit_file 或 write_computer_file' : 'write_computer_file'
  refuseGaps(command, `改文件用 ${tools}；只有用户要遮住密钥，才写 ***。`)
}

/** The text of the file that is about to be changed, if there is one. Fails for one that can't be read. */
export async function presentText({ computer, owner }: Toolkit, path: string): Promise<string | undefined> {
  try {
    const content = await computer.read(owner, path)
    return 'text' in content ? content.text : undefined
  } catch (error) {
    if (!(error instanceof AppError && error.status === 422)) throw error
    const { entries } = await computer.list(owner, posix.dirname(path))
    if (entries.some(({ name }) => name === posix.basename(path))) throw error
    return undefined
  }
}

/** The text of the file that a new one takes the place of. What can't be read is replaced all the same. */
async function replacedText({ computer, owner }: Toolkit, path: string): Promise<string> {
  try {
    const content = await computer.read(owner, path)
    return 'text' in content ? content.text : ''
  } catch (error) {
    if (error instanceof AppError && error.status === 422) return ''
    throw error
  }
}

/** Says that the old text is there, unless it can't be kept. Until the new one is written it also stays in its place. */
async function keepInTrash({ computer, owner }: Toolkit, path: string): Promise<string | undefined> {
  try {
    const original = await computer.presentable(path)
    const { dir, name, ext } = posix.parse(original)
    const copy = `${name}（改写前）${ext}`
    await computer.hostFiles(owner, { operation: 'copy', path: original, to: posix.join(dir, copy) })
    await computer.hostFiles(owner, { operation: 'trash', path: posix.join(dir, copy) })
    return `文件里原来的内容大多不在了，整份在废纸篓里，叫「${copy}」。用户没有要删，就用命令拷回来；废纸篓打不开，就凭读过的全文重写，没读过就请他自己放回去。本来就要缩短或重写，就不用管。`
  } catch {
    return undefined
  }
}

export function plainFileTools(
  kit: Toolkit,
  descriptions: Record<'list' | 'read' | 'write' | 'mkdir', string>,
): ToolDefinition[] {
  const { computer, owner } = kit
  const isHost = computer.provider.name === 'host'
  /** The old texts, by path. A model that is to put one back has seen no keys of it. */
  const replacedTexts = new Map<string, string>()
  return [
    defineTool({
      name: 'list_computer_files',
      description: descriptions.list,
      parameters: computerPathSchema,
      execute: ({ path }) => computer.list(owner, path),
    }),
    defineTool({
      name: 'read_computer_file',
      description: descriptions.read,
      parameters: computerPathSchema,
      async execute({ path }) {
        if (!isHost && NO_TEXT.test(path)) throw new AppError(zhCN.remoteComputer.onlyText, 422)
        const content = await computer.read(owner, path)
        if (!('image' in content)) {
          const { text, message: told, ...rest } = content
          const message = joined(told, noteOnHidden(text))
          return { ...rest, ...(message && { message }), text }
        }
        const { image } = content
        const message = zhCN.computerHost.operations.imageRead(path, image)
        return withPicture({ path: content.path, ...image.original, message }, image)
      },
    }),
    defineTool({
      name: 'write_computer_file',
      description: descriptions.write,
      parameters: computerWriteSchema,
      async execute({ path, text: given }) {
        const instead = isHost ? '，或者用 edit_file 只改别处' : ''
        const place = computer.commandCwd(path)
        const original = async () => joined(await presentText(kit, path), replacedTexts.get(place))
        const { text, note } = await withoutGaps(given, original, instead)
        const replaced = await replacedText(kit, path)
        refuseLostEnd(replaced, text, isHost ? '改几处用 edit_file，其他改法用命令。' : '请用命令来改。')
        const lost = noteOnLost(replaced, text)
        const kept = isHost && lost?.isCut && (await keepInTrash(kit, path))
        const written = await computer.write(owner, path, text)
        if (lost) replacedTexts.set(place, replaced)
        const onTheirMac = isHost ? [noteOnTable(path, text), zhCN.artifacts.writtenHint(written.path)] : []
        const message = joined(note, ...onTheirMac, kept || lost?.note)
        return message ? { ...written, message } : written
      },
    }),
    defineTool({
      name: 'mkdir_computer',
      description: descriptions.mkdir,
      parameters: computerPathSchema,
      execute: ({ path }) => computer.mkdir(owner, path),
    }),
  ]
}

/** Excel takes such a file for one in the system's old encoding, and shows the user gibberish. */
function noteOnTable(path: string, text: string): string | false {
  const isGarbled = /\.csv$/i.test(path) && /\P{ASCII}/u.test(text) && !text.startsWith('\ufeff')
  return (
    isGarbled &&
    '用 Excel 打开，里面的中文会是乱码：给用户看的表格，改存成 xlsx；用户要的就是 CSV，就让 text 以 BOM（U+FEFF）开头；脚本用的不用改。'
  )
}

export function importPdfTool({ computer, files, owner }: Toolkit, description: string): ToolDefinition {
  return defineTool({
    name: 'import_computer_pdf',
    description,
    parameters: pdfImportSchema.extend({ fileId: fileOrName }),
    async execute({ path, fileId }) {
      const { id, name } = await files.find(owner, fileId)
      const written = await computer.writePdf(owner, path, await files.bytes(owner, id), { isNew: true })
      return { ...written, fileId: id, name }
    },
  })
}

export function exportPdfTool({ computer, files, owner }: Toolkit, description: string): ToolDefinition {
  return defineTool({
    name: 'export_computer_pdf',
    description,
    parameters: computerPathSchema,
    async execute({ path }) {
      const { name: given, bytes } = await computer.pdfBytes(owner, path)
      const file = await files.import(owner, given, bytes, `Computer: ${path}`)
      // Not its signed link: an agent would give that to the user, and it lasts only minutes.
      const { id, name, size, pageCount, fields, source } = file
      const { exportedPdf, lookAtPdf } = zhCN.remoteComputer
      const isOnDesktop = computer.provider.name === 'e2b-desktop'
      const message = joined(exportedPdf, isOnDesktop && lookAtPdf, fields.length > 0 && shownForm(file).message)
      return { id, name, size, pageCount, fields, source, message }
    },
  })
}
