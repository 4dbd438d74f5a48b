/** The file tools that every provider has. A text that a model writes may lack what it hasn't read of the old one. */
import { posix } from 'node:path'
import { defineTool, type ToolDefinition } from '#chat/engine/tool.ts'
import { joined, noteOnHidden, withoutGaps } from '#chat/engine/written-back.ts'
import { AppError } from '#core/errors.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { computerPathSchema, computerWriteSchema } from '../schemas.ts'
import { noteOnLost, refuseLostEnd } from './lost-text.ts'
import { type Toolkit, withPicture } from './toolkit.ts'

/** Files that only the user's own computer reads as text or shows. */
const NO_TEXT = /\.(docx?|xlsx?|pptx?|od[tsp]|pdf|zip|png|jpe?g|webp|gif|heic)$/i

export function plainFileTools(
  kit: Toolkit,
  descriptions: Record<'list' | 'read' | 'write' | 'mkdir', string>,
): ToolDefinition[] {
  const { computer, owner, chat } = kit
  const { knownTexts } = computer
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
          knownTexts.keep(chat, computer.commandCwd(path), text)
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
        const original = async () => joined(await currentText(kit, path), replacedTexts.get(place))
        const { text, note } = await withoutGaps(given, original, instead)
        const replaced = await replacedText(kit, path)
        knownTexts.refuseUndoing(chat, place, replaced, text)
        refuseLostEnd(replaced, text, isHost ? '改几处用 edit_file，其他改法用命令。' : '请用命令来改。')
        const lost = noteOnLost(replaced, text)
        const kept = isHost && lost?.isCut && (await keepInTrash(kit, path, replaced))
        const written = await computer.write(owner, path, text)
        knownTexts.keep(chat, place, text)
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

/** The text of the file that is about to be changed, if there is one. Fails for one that can't be read. */
export async function currentText({ computer, owner }: Toolkit, path: string): Promise<string | undefined> {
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

/**
 * Says that the old text is there, unless it can't be kept. Until the new one is written it also stays in its place.
 * Each text has its own name: where one is taken, the Trash gives the newcomer another, and doesn't say which.
 */
async function keepInTrash({ computer, owner }: Toolkit, path: string, text: string): Promise<string | undefined> {
  try {
    const original = await computer.presentable(path)
    const { dir, name, ext } = posix.parse(original)
    const copy = `${name}（改写前 ${sha256Hex(text).slice(0, 6)}）${ext}`
    await computer.hostFiles(owner, { operation: 'copy', path: original, to: posix.join(dir, copy) })
    await computer.hostFiles(owner, { operation: 'trash', path: posix.join(dir, copy) })
    return `文件里原来的内容大多不在了，整份在废纸篓里，叫「${copy}」。用户没有要删，就用命令拷回来；废纸篓打不开，就凭读过的全文重写，没读过就请他自己放回去。本来就要缩短或重写，就不用管。`
  } catch {
    return undefined
  }
}

/** Excel takes such a file for one in the system's old encoding, and shows the user gibberish. */
function noteOnTable(path: string, text: string): string | false {
  const isGarbled = /\.csv$/i.test(path) && /\P{ASCII}/u.test(text) && !text.startsWith('\ufeff')
  return (
    isGarbled &&
    '用 Excel 打开，里面的中文会是乱码：给用户看的表格，改存成 xlsx；用户要的就是 CSV，就让 text 以 BOM（U+FEFF）开头；脚本用的不用改。'
  )
}
