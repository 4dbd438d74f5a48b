/*
 * Supplies the Chinese wording for showing files and written content as cards: tool descriptions,
 * results and refusals for the model, and the few words a page shows inside a card. A result can
 * be put together from several pieces, such as `presented`, then `notLoaded` or `inVain`, then
 * `openFile` or `openAsFile`, so each piece is a full sentence of its own.
 */
import { cut } from './cut.ts'

/**
 * Shared by both present tools. A first version goes without a number; version 2 adds "（第 2 版）".
 */
const presented = (title: string, version: number) => `已展示「${title}」${version > 1 ? `（第 ${version} 版）` : ''}。`
const MOST_NAMED = 10
/**
 * The number at the end is the total, not the remainder: 12 addresses give the first ten and then
 * " 等 12 个". Ten or fewer are listed without a count.
 */
const some = (addresses: readonly string[]) =>
  addresses.slice(0, MOST_NAMED).join('、') + (addresses.length > MOST_NAMED ? ` 等 ${addresses.length} 个` : '')

/** Presenting files and written content to the user, and the store that keeps them. */
export const artifacts = {
  presentTool:
    '把电脑上的一个文件作为卡片展示在对话里给用户看，path 比如 ~/Desktop/报告.md。展示时会存一份快照；文件改过后再展示一次就是新版本，旧版本仍然能看。只用来交付用户想看的成果，不要用它自己读文件。',
  presentContentTool:
    '把你写好的内容（content）作为卡片展示在对话里给用户看。kind 可以是：web，网页，写完整的 HTML；svg，SVG 图片；mermaid，Mermaid 图，只写 Mermaid 代码，不要加代码围栏；markdown，Markdown 文档；code，代码，语言写在 language 里。网页里的脚本可以运行，但加载不了外部资源，所以脚本和样式都要直接写在页面里；不能下载和打印，关掉卡片后什么都不会留下。在同一个对话里用相同的 kind 和 title 再展示一次就是新版本，用户可以切回旧版本，所以修改时沿用原来的 title。只用来交付做好的成果，最大 1 MB；简短的内容直接写在回复里。',
  presented,
  presentedContent: presented,
  notLoaded: (addresses: readonly string[]) =>
    `但卡片里加载不了这些，用到它们的地方会是空白：${some(addresses)}。脚本和样式要直接写进页面，图片要写成 data:。`,
  /** What the page does that a card can't. */
  inVain: (uses: { fetches: boolean; downloads: boolean; prints: boolean; keeps: boolean }) => {
    // A use that is false leaves `false` in the list, and `filter(Boolean)` drops it before the
    // names are joined.
    const names = [
      uses.fetches && '从网上取数据（最好先取好，直接写进页面）',
      uses.downloads && '下载',
      uses.prints && '打印',
      uses.keeps && '保存到下次打开',
    ].filter(Boolean)
    // Empty when the page does none of these, so it can be appended without a check.
    return names.length > 0 ? `页面里的这些在卡片里没有用：${names.join('、')}。` : ''
  },
  /** Follows one of the two above, or both. */
  openFile: '请用户用自己的浏览器打开这个文件，在那里一般能用。',
  openAsFile: '要用这些，就写成文件，请用户用自己的浏览器打开。',
  noCardFromTask: '对话里没有它的卡片：finish_task 里要写明它（文件写路径，短的内容直接写进去）。',
  /** What the page itself says to the user in a card. */
  inCard: {
    ok: '确定',
    cancel: '取消',
    lostAnswer: '卡片里没法从这里接着做，请自己点页面上的按钮。',
    elsewhere: '卡片里打不开别的网页，地址是：',
    noDownload: '卡片里不能下载文件。',
    noPrint: '卡片里不能打印。',
  },
  writtenHint: (path: string) =>
    `已保存：${path}。这个文件要给用户看，就用 present_file 发这个路径；自己用的中间文件不用发。`,
  notFound: '找不到这个产物。',
  versionNotFound: (version: number) => `这个产物没有第 ${version} 版。`,
  notAFile: (path: string) => `「${path}」不是一个文件。`,
  missing: (path: string) => `找不到「${path}」，先确认文件已经写好、路径对不对。`,
  tooLarge: (megabytes: number) => `文件超过 ${megabytes} MB，不能展示。`,
  sensitive: (path: string) => `「${path}」可能含有密钥或登录凭据（如 .env、.ssh、私钥），不能展示。`,
  changed: (path: string) => `「${path}」在检查之后变了（被换成了链接或别的文件），没有展示。`,
  linked: (path: string) => `「${path}」还有别的名字（硬链接），不能展示。`,
  damaged: '这个产物存下的副本和记录的校验值对不上，可能被改动或损坏了。',
  // Takes bytes, unlike `tooLarge`, which takes megabytes. 1,048,576 bytes read as 1 MB; a limit
  // that isn't a whole number of megabytes is rounded.
  contentTooLarge: (limitBytes: number) =>
    `内容超过 ${Math.round(limitBytes / 1024 / 1024)} MB，不能展示。可以拆成几份，或写成文件再用 present_file。`,
  panelTooLarge: '展示区状态太大了。',
  panelInvalid: '展示区状态里有不能保存的字符。',
  commandTitle: (command: string) => `命令：${cut(command, 60)}`,
  noFrame: '桌面还没有截图。',
}
