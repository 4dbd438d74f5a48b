/** Where the answer to a mail goes. Whoever writes in a customer's name has it sent to an address of their own. */

interface Mail {
  from: string
  replyTo?: readonly string[]
}

const NOT_THE_SENDERS = '（不是发件人的地址，先问用户回给哪个）'
/** As "drive-shares-noreply@…", which writes for somebody else. */
const TAKES_NO_MAIL = /(?:^|[-_.+])(?:no|do-?not)[-_.]?reply[^@]{0,64}@/i
/** Anybody can have an address there. */
const PUBLIC_PROVIDERS = [
  ...['qq.com', 'foxmail.com', '163.com', '126.com', 'yeah.net', 'sina.com', 'sina.cn', 'sohu.com', '139.com'],
  ...['189.cn', 'aliyun.com', 'gmail.com', 'googlemail.com', 'outlook.com', 'hotmail.com', 'live.com', 'msn.com'],
  ...['icloud.com', 'me.com', 'yahoo.com', 'yahoo.com.cn', 'yahoo.co.jp', 'aol.com', 'gmx.com', 'proton.me'],
]

/** The mail with a warning behind each address that isn't the sender's. Nothing can be sent to it before it is gone. */
export function withMarkedReplyTo<T extends Mail>(mail: T): T {
  if (!mail.replyTo) return mail
  const marked = (address: string) => (leadsAway(mail, address) ? address + NOT_THE_SENDERS : address)
  return { ...mail, replyTo: mail.replyTo.map(marked) }
}

/** For an answer that nobody looks at first. */
export function answerAddresses({ from, replyTo = [from] }: Mail): string[] {
  return replyTo.some((address) => leadsAway({ from }, address)) ? [from] : [...replyTo]
}

function leadsAway({ from }: Mail, address: string): boolean {
  if (TAKES_NO_MAIL.test(from)) return false
  const [own, other] = [domainOf(from), domainOf(address)]
  if (PUBLIC_PROVIDERS.some((provider) => isWithin(own, provider))) return from.toLowerCase() !== address.toLowerCase()
  return !isWithin(own, other) && !isWithin(other, own)
}

function domainOf(address: string): string {
  return address.slice(address.lastIndexOf('@') + 1).toLowerCase()
}

function isWithin(domain: string, wider: string): boolean {
  return domain === wider || domain.endsWith(`.${wider}`)
}
