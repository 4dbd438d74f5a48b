/** Where the answer to a mail goes. Whoever writes in a customer's name has it sent to an address of their own. */

interface Mail {
  from: string
  replyTo?: readonly string[]
}

const OTHER_DOMAIN = '（和发件人的域名不同，先问用户回给哪个）'
/** Also "drive-shares-noreply@…", which writes for somebody else. */
const TAKES_NO_MAIL = /(?:^|[-_.+])(?:no|do-?not)[-_.]?reply[^@]*@/i

/** The mail with a warning behind each address that isn't the sender's. Nothing can be sent to it before it is gone. */
export function withMarkedReplyTo<T extends Mail>(mail: T): T {
  if (!mail.replyTo) return mail
  const marked = (address: string) => (leadsAway(mail, address) ? address + OTHER_DOMAIN : address)
  return { ...mail, replyTo: mail.replyTo.map(marked) }
}

/** For an answer that nobody looks at first. */
export function answerAddresses({ from, replyTo = [from] }: Mail): string[] {
  return replyTo.some((address) => leadsAway({ from }, address)) ? [from] : [...replyTo]
}

function leadsAway({ from }: Mail, address: string): boolean {
  if (TAKES_NO_MAIL.test(from)) return false
  const [own, other] = [domainOf(from), domainOf(address)]
  return own !== other && !own.endsWith(`.${other}`) && !other.endsWith(`.${own}`)
}

function domainOf(address: string): string {
  return address.slice(address.lastIndexOf('@') + 1).toLowerCase()
}
