/**
 * Whether a message is nothing but the request to install or connect something. Only such a message is leave enough to
 * start a stranger's program or to hand out a saved key: any other may hold a stranger's text, or only ask about it.
 */
import { withoutCredentialFields } from '#core/secrets/from-text.ts'
import { escapePattern } from '#core/util/pattern.ts'

/** Stands where the message names what is to be installed. */
export const NAMED = '\uFFFC'

/** Matches behind an address that isn't the beginning of a longer one. */
export const ADDRESS_END = String.raw`/?(?![\w/%#=&~+:@-]|[.?]\w)`

const REQUESTS = [
  '重装|(?<!的\\s{0,9})安装|装上|装好|装|导入|导进来|导过来|接入|接上|[连接]一下|添加|加上|加入|加|迁移|[带搬拿]过来|连上|用上',
  // "这个连接 https://…" and "更新：https://…" ask for nothing.
  '(?<![个的条份些]\\s{0,9})(?:连接|更新|升级)(?!\\s*[:：])|(?:连接|更新|升级)(?=\\s*(?:一下|上|吧|到))',
  `(?<!\\b(?:the|this|that|an?|my)\\s{1,9}(?:${NAMED}\\s{0,9})?)\\b(?:install|add|import|set up|setup|connect(?: to)?|update|upgrade)\\b(?!:)`,
]
const POLITENESS = [
  '请|麻烦[你您]?|劳驾|拜托[你您]?了?|谢谢[你您]?了?|多谢|辛苦[你您]?了|[你您]好|好的|帮我|帮忙|[给替为]我|我想要?|我要',
  '[吧啊哦呀哈呗啦]',
  "\\b(?:please|pls|kindly|thanks|thank you|hi|hello|for me|go ahead and|i want to|i[’']d like to|i would like to)\\b",
]
const FILLERS = [
  '一下|[一两几]个|[这那][一两几]?[个些]|它们?|全部|全都|所有|直接|现在|马上|以及|还有|里面|本机|我?的?电脑上?',
  '家里|公司|单位|办公室|局域网|内网',
  `我的|我(?=\\s*${NAMED})|重新|中的|[都也再先把将从在到上下里的来和跟与个]`,
  '服务器?|技能|扩展|插件|仓库|连接器|工具|配置|项目|程序|地址|网址|链接|最新版?本?|新版本?|版本',
  '\\b(?:the|this|that|these|those|it|them|both|all|my|and|also|now|just|from|latest|version|json|github|mcp)\\b',
  '\\b(?:servers?|services?|skills?|extensions?|plugins?|tools?|repo|repository|config|configuration)\\b',
]
/** "安装地址：https://…" is a label that was copied along. */
const LABEL = `\\s*(?:地址|网址|链接)\\s*(?:[:：]\\s*)?${NAMED}`
const KNOWN_WORDS = new RegExp(`(${REQUESTS.join('|')})(?!${LABEL})|${[...POLITENESS, ...FILLERS].join('|')}`, 'gi')

/** Other things that are to be installed with it: an address, "owner/name" or a path, and a commit's id. */
const ALSO_NAMED =
  /https?:\/\/[\w./%?#=&:@~+-]*[\w/]|~\/[\w./-]+|(?<![\w./-])\/?[\w.-]+(?:\/[\w.-]+)+\/?|\b[0-9a-f]{40}\b/gi
const CODE_FENCE = /```\w*/g
const PUNCTUATION = /(?![?？؟⁇])[\p{P}\s`～]|\uFFFC/gu

/**
 * `rest` is the message with `NAMED` in place of what it names. `fields` are those whose values the user may have typed
 * along with it. Any word that isn't known here counts as more than a request, and so does a question mark.
 */
export function isPlainRequest(rest: string, fields: readonly string[] = []): boolean {
  let asks = false
  const others = withoutCredentialFields(fields, rest)
    .replace(CODE_FENCE, ' ')
    .replace(ALSO_NAMED, NAMED)
    .replace(KNOWN_WORDS, (_, request?: string) => {
      asks ||= request !== undefined
      return ''
    })
  return asks && others.replace(PUNCTUATION, '') === ''
}

/** Finds the address in a message. */
export function webAddress(url: string): RegExp {
  return new RegExp(String.raw`(?<!\w)${escapePattern(url)}${ADDRESS_END}`, 'gi')
}

/** Whether it says nothing at all beside what it names. */
export function isSilent(rest: string, fields: readonly string[] = []): boolean {
  return withoutCredentialFields(fields, rest).replace(CODE_FENCE, ' ').replace(PUNCTUATION, '') === ''
}
