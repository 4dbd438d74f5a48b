/** A request to an address that somebody else has chosen. It must not reach this computer or the user's own network. */
import { lookup } from 'node:dns'
import { get as httpGet, type IncomingMessage } from 'node:http'
import { get as httpsGet } from 'node:https'
import { BlockList, isIP, isIPv6, type LookupFunction } from 'node:net'

export interface PublicGetOptions {
  headers: Record<string, string>
  /** Also ends the reading of the response. */
  signal: AbortSignal
  /** Whether an IP address may be connected to. Public ones, unless given. */
  allows?(address: string): boolean
}

const MAX_REDIRECTS = 5

/** 198.18.0.0/15 isn't among them: proxies that many users run answer every name with an address of it. */
const NOT_PUBLIC = new BlockList()
for (const range of [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.168.0.0/16',
  '224.0.0.0/3',
  '::/96',
  'fc00::/7',
  'fe80::/9',
  'ff00::/8',
]) {
  const [network = '', prefix] = range.split('/')
  NOT_PUBLIC.addSubnet(network, Number(prefix), familyOf(network))
}

/** Follows redirects, and answers where they have led. The caller destroys the response. */
export async function publicGet(address: string, options: PublicGetOptions) {
  let url = new URL(address)
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const response = await get(url, options)
    const { statusCode = 0, headers } = response
    if (Math.floor(statusCode / 100) !== 3 || !headers.location) return { response, url }
    response.destroy()
    url = new URL(headers.location, url)
  }
  throw new Error('Too many redirects')
}

function get(url: URL, { headers, signal, allows = isPublic }: PublicGetOptions): Promise<IncomingMessage> {
  const refusal = new Error('Not a public address')
  // The socket gets the very addresses that were checked: a second look-up might be answered otherwise.
  const checkedLookup: LookupFunction = (hostname, asked, answer) =>
    lookup(hostname, { ...asked, all: true }, (error, found) => {
      const [first] = found ?? []
      if (error || !first || !found.every(({ address }) => allows(address))) answer(error ?? refusal, [])
      else if (asked.all) answer(null, found)
      else answer(null, first.address, first.family)
    })

  return new Promise((resolve, reject) => {
    const host = url.hostname.replace(/^\[|\]$/g, '')
    if (isIP(host) && !allows(host)) throw refusal
    const send = url.protocol === 'https:' ? httpsGet : httpGet
    // No kept connection: one that another caller has opened was never checked.
    send(url, { headers, signal, lookup: checkedLookup, agent: false }, resolve).on('error', reject)
  })
}

function isPublic(address: string): boolean {
  return !NOT_PUBLIC.check(address, familyOf(address))
}

function familyOf(address: string): 'ipv4' | 'ipv6' {
  return isIPv6(address) ? 'ipv6' : 'ipv4'
}
