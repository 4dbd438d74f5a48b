/** A request to an address that somebody else has chosen. It must not reach this computer or the user's own network. */
import type { LookupAddress } from 'node:dns'
import { lookup } from 'node:dns/promises'
import { get as httpGet, type IncomingMessage } from 'node:http'
import { get as httpsGet } from 'node:https'
import { BlockList, isIP, isIPv6, type LookupFunction } from 'node:net'
import { abortable } from '../util/abort.ts'

export interface PublicGetOptions {
  headers?: Record<string, string>
  /** Ends the request, and the reading of the response. */
  signal: AbortSignal
  /** Whether an IP address may be connected to for this host. Public ones, unless given. */
  allows?(address: string, host: string): boolean
}

const MAX_REDIRECTS = 5
/** Node's own clients then go through the proxy, which also looks up the names. */
const BEHIND_PROXY = process.env.NODE_USE_ENV_PROXY === '1'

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

async function get(url: URL, { headers, signal, allows = isPublic }: PublicGetOptions): Promise<IncomingMessage> {
  const addresses = await abortable(addressesOf(url), signal)
  if (!addresses.every(({ address }) => allows(address, url.host))) throw new Error('Not a public address')
  const [first] = addresses
  // The socket gets the very addresses that were checked: a second look-up might be answered otherwise.
  const checked: LookupFunction = (_, asked, answer) => {
    if (asked.all) answer(null, addresses)
    else answer(null, first?.address ?? '', first?.family)
  }
  // No kept connection: one that another caller has opened was never checked.
  const direct = { lookup: checked, agent: false }

  return new Promise((resolve, reject) => {
    const send = url.protocol === 'https:' ? httpsGet : httpGet
    send(url, { headers, signal, ...(BEHIND_PROXY ? {} : direct) }, resolve).on('error', reject)
  })
}

/** Whether the address is this computer's, or in the user's own network. No name that can't be looked up is. */
export async function leadsHome(url: URL): Promise<boolean> {
  const addresses = await addressesOf(url).catch(() => [])
  return addresses.some(({ address }) => !isPublic(address))
}

async function addressesOf({ hostname }: URL): Promise<LookupAddress[]> {
  const host = hostname.replace(/^\[|\]$/g, '')
  if (isIP(host)) return [{ address: host, family: isIP(host) }]
  // Git and browsers ask nobody for these names.
  if (/(?:^|\.)localhost\.?$/i.test(host)) return [{ address: '127.0.0.1', family: 4 }]
  try {
    return await lookup(host, { all: true })
  } catch (error) {
    // Many networks leave the names of the outside to their proxy.
    if (BEHIND_PROXY) return []
    throw error
  }
}

export function isPublic(address: string): boolean {
  return !NOT_PUBLIC.check(address, familyOf(address))
}

function familyOf(address: string): 'ipv4' | 'ipv6' {
  return isIPv6(address) ? 'ipv6' : 'ipv4'
}
