import { cut } from './cut.ts'
import { desktopVerbs } from './shared.ts'

/** The arguments of a desktop or browser step, as the model gave them. */
type StepArguments = Readonly<Record<string, unknown>>

/** The window or page that a step was aimed at; `elements` holds the labels of its targets by element number. */
interface SeenView {
  title?: string
  url?: string
  elements?: Readonly<Record<string, string>>
  /** What its form held, and the sums. Only texts are shown: the rest is secret, or long. */
  order?: readonly unknown[]
  /** What the page said next to the button. */
  details?: readonly string[]
}

function shorten(command: string): string {
  const start = cut(command, 60)
  return start === command ? command : `${start}…`
}

const isGiven = (value: unknown) => value !== undefined && value !== null && value !== ''

/** What a page says can't pass for the card's own words. */
const quoted = (text: string) => `「${text.replace(/「/g, '『').replace(/」/g, '』')}」`

/** A label ends with the row that it is in, and a page's question with what it asks: there stands what is paid. */
function withBothEnds(label: string): string {
  const characters = [...label]
  if (characters.length <= 100) return label
  return `${characters.slice(0, 50).join('')}…${characters.slice(-50).join('')}`
}

/** What the screen really showed goes before what the model says it aims at. */
function stepTarget(args: StepArguments, seen?: SeenView): string {
  const element = [Object.values(seen?.elements ?? {})[0], args.label].find(isGiven)
  if (element !== undefined) return quoted(withBothEnds(String(element)))
  const target = [args.name, args.url].find(isGiven)
  if (target !== undefined) return quoted(cut(String(target), 60))
  if (isGiven(args.n)) return `网页元素 [${args.n}]`
  return isGiven(args.x) ? `坐标 (${args.x}, ${args.y})` : ''
}

/** Tells two cards for one button apart. */
function orderShown({ order = [], details = [] }: SeenView = {}): string {
  const held = new Set(order.filter((part) => typeof part === 'string').map((text) => cut(text, 20)))
  const near = details.map((line) => cut(line, 40)).filter((_, i, lines) => lines.slice(i).join('').length <= 120)
  const texts = [...new Set([...[...held].slice(0, 5), ...near])]
  return texts.length > 0 ? `：${texts.map(quoted).join('')}` : ''
}

/** The safety policy's reasons, and the titles and buttons of its approval cards. */
export const policy = {
  // Reasons. A command's approval card gets its layout from which of them its reason contains.
  sip: '会关闭系统完整性保护（SIP）',
  gatekeeper: '会关闭 Gatekeeper 应用安全检查',
  keychain: '会导出钥匙串里的密码和证书',
  disk: '会抹掉或改写磁盘',
  removeRoot: '会删除根目录、用户目录或系统目录',
  security: '会修改系统安全设置',
  payment: '涉及付款或下单',
  noTrashCommand: '这台 Mac 没有 trash 命令，rm 没法改成移到废纸篓。请改用 file_operations 的 trash 把文件移到废纸篓',
  install: '会安装或升级软件',
  findDelete: '会批量删除 find 找到的文件',
  complexRemove: '会永久删除文件，这种写法没法自动改成移到废纸篓',

  // Titles and cards
  commandTitle: (command: string) => `在本机运行：${shorten(command)}`,
  deleteTitle: (display: string) => `永久删除：${display}`,
  desktopTitle: (tool: string, args: StepArguments, seen?: SeenView) => {
    const prefix = tool.startsWith('browser_') ? '在网页里：' : '在本机桌面：'
    const isDialog = Object(args.command).type === 'tab_handle_js_dialog'
    const verb = isDialog ? '确认' : (desktopVerbs[tool] ?? tool.replace(/^(computer|browser)_/, ''))
    const place = seen?.title || seen?.url
    return `${prefix}${verb}${stepTarget(args, seen)}${place ? `（${cut(place, 40)}）` : ''}${orderShown(seen)}`
  },
  awaitingReview: (reason: string) =>
    `这条命令已提交给用户审批，用户在审批卡片里确认后才会执行。卡片上写的是：\n${reason}\n现在请告诉用户需要确认什么、为什么，然后停下等待；不要换写法绕过。`,
  card: {
    install: (command: string) => `安装软件：${shorten(command)}`,
    installButton: '允许安装',
    remove: (folder: string, names: readonly string[]) => {
      const lead = `永久删除 ${folder} 文件夹里的`
      if (names.length === 0) return `${lead}文件`
      return names.length <= 2 ? `${lead} ${names.join('、')}` : `${lead} ${names[0]} 等 ${names.length} 个文件`
    },
    removeButton: (count: number) => {
      if (count === 0) return '永久删除'
      return count === 1 ? '删除这个文件' : `删除这 ${count} 个文件`
    },
    runButton: '允许运行',
    deleteButton: '永久删除',
  },
}
