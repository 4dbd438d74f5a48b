/**
 * Where the answer to a mail goes. Whoever writes in a customer's name has it sent to an address of their own, and many
 * a list has it sent to everybody.
 */

interface Mail {
  from: string
  to?: readonly string[]
  cc?: readonly string[]
  replyTo?: readonly string[]
}

const NOT_THE_SENDERS = '（不是发件人的地址，先问用户回给哪个）'
const FROM_MAY_BE_A_LIST =
  '（和 from 不是一家的，先问用户回给哪个：这封信也发到了 from，可能是群发用的，回到那里人人都会收到）'
const MAY_BE_A_LIST = '（这封信也发到了这个地址：可能是群发用的，回到这里人人都会收到；只说给发件人的，发给 from）'
/** As "drive-shares-noreply@…", which writes for somebody else. */
const TAKES_NO_MAIL = /(?:^|[-_.+])(?:no|do-?not)[-_.]?reply[^@]{0,64}@/i
/** Anybody can have an address there. */
const PUBLIC_PROVIDERS = [
  ...['qq.com', 'foxmail.com', '163.com', '126.com', 'yeah.net', 'sina.com', 'sina.cn', 'sohu.com', '139.com'],
  ...['189.cn', 'aliyun.com', 'gmail.com', 'googlemail.com', 'outlook.com', 'hotmail.com', 'live.com', 'msn.com'],
  ...['icloud.com', 'me.com', 'yahoo.com', 'yahoo.com.cn', 'yahoo.co.jp', 'aol.com', 'gmx.com', 'proton.me'],
]

/** The mail with a remark behind each address that isn't the sender's. Nothing can be sent to it before that is gone. */
export function withMarkedReplyTo<T extends Mail>(mail: T): T {
  if (!mail.replyTo) return mail
  return { ...mail, replyTo: mail.replyTo.map((address) => address + remarkOn(address, mail)) }
}

/** For an answer that nobody looks at first. */
export function answerAddresses(mail: Mail): string[] {
  const { from, replyTo = [from] } = mail
  return replyTo.some((address) => remarkOn(address, mail)) ? [from] : [...replyTo]
}

/**
 * A web form sends a copy to the customer, who is the one to answer. No stranger gets rid of their remark by a copy. Many
 * a list puts itself in the place of the sender, whose own address then looks like a stranger's.
 */
function remarkOn(address: string, { from, to = [], cc = [] }: Mail): string {
  if (TAKES_NO_MAIL.test(from)) return ''
  const wentTo = (one: string) => [...to, ...cc].some((other) => isSame(other, one))
  if (leadsAway(from, address)) return wentTo(from) ? FROM_MAY_BE_A_LIST : NOT_THE_SENDERS
  return wentTo(address) && !isSame(from, address) ? MAY_BE_A_LIST : ''
}

function isSame(one: string, other: string): boolean {
  return one.toLowerCase() === other.toLowerCase()
}

function leadsAway(from: string, address: string): boolean {
  const [own, other] = [domainOf(from), domainOf(address)]
  if (PUBLIC_PROVIDERS.some((provider) => isWithin(own, provider))) return !isSame(from, address)
  return !isWithin(own, other) && !isWithin(other, own)
}

function domainOf(address: string): string {
  return address.slice(address.lastIndexOf('@') + 1).toLowerCase()
}

function isWithin(domain: string, wider: string): boolean {
  return domain === wider || domain.endsWith(`.${wider}`)
}
