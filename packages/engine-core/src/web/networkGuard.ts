import type { LookupAddress, LookupOptions } from 'node:dns'
import { lookup } from 'node:dns/promises'
import type { LookupFunction } from 'node:net'
import { callbackify } from 'node:util'
import { formatError } from '@loomdesk/engine-shared'
import ipaddr from 'ipaddr.js'

/** "reserved" is not among them: some tunnels answer every name with an address of 198.18.0.0/15, and lead on from there. */
const blockedRanges = new Set([
  'unspecified',
  'loopback',
  'private',
  'uniqueLocal',
  'linkLocal',
  'carrierGradeNat',
  'broadcast',
  'multicast',
])

/** Clouds hand settings and keys to their machines there, as most of them do at a link-local address. */
const cloudAddresses = new Set(['168.63.129.16', '192.0.0.192'])

/** Whether an address belongs to this machine or the network around it. False for text that is no address. */
export function isBlockedIp(text: string): boolean {
  const ip = text.trim()
  if (!ipaddr.isValid(ip)) return false
  const address = unwrapIpv4(ipaddr.parse(ip))
  return blockedRanges.has(address.range()) || cloudAddresses.has(address.toString())
}

/** An IPv6 address can stand for one of IPv4, which is also how networks without IPv4 reach such addresses. */
function unwrapIpv4(address: ipaddr.IPv4 | ipaddr.IPv6): ipaddr.IPv4 | ipaddr.IPv6 {
  if (address.kind() === 'ipv4') return address
  const range = address.range()
  const bytes = address.toByteArray()
  const isCompatible = range === 'unicast' && bytes.slice(0, 12).every((byte) => byte === 0)
  const isWrapped = isCompatible || range === 'ipv4Mapped' || range === 'rfc6145' || range === 'rfc6052'
  return isWrapped ? ipaddr.fromByteArray(bytes.slice(12)) : address
}

/** What the guard knows of the network. */
export interface Network {
  /** Answers all addresses of a name. */
  lookup(name: string): Promise<LookupAddress[]>
  isBlockedIp(ip: string): boolean
}

export const ownNetwork: Network = { lookup: (name) => lookup(name, { all: true }), isBlockedIp }

/**
 * Keeps agents away from this machine's services, the local network, and the keys that clouds hand to their machines. This
 * judges an address itself. Names are judged by `guardedLookup`, which has to be the lookup of the very request: another
 * one may bring other addresses.
 */
export function assertUrlAllowed(url: URL, network: Network): void {
  const host = readHost(url)
  if (host === 'localhost') throw blockedError(url, 'targets localhost (loopback address)')
  if (network.isBlockedIp(host)) throw blockedAddressError(url, host)
}

/** Refuses a name as soon as one of its addresses is blocked. For connections that take all addresses of a name. */
export function guardedLookup(url: URL, network: Network): LookupFunction {
  return callbackify((name: string, _options: LookupOptions) => findAddresses(url, name, network))
}

/** Whether an address itself stands for this machine or the network around it, whatever its name may lead to. */
export function isLocalUrl(url: URL): boolean {
  const host = readHost(url)
  return host === 'localhost' || isBlockedIp(host)
}

/** Whether a server is on this machine or in the network around it, by its address or by what its name leads to. */
export async function isLocalServer(url: URL): Promise<boolean> {
  if (isLocalUrl(url)) return true
  const addresses = await ownNetwork.lookup(readHost(url)).catch(() => [])
  return addresses.some(({ address }) => isBlockedIp(address))
}

/** For addresses that a person has allowed, local ones among them. Other names must not lead to local ones. */
export function webLookup(url: URL): LookupFunction | undefined {
  return isLocalUrl(url) ? undefined : guardedLookup(url, ownNetwork)
}

/** For a request whose name somebody else looks up. */
export async function assertNoLocalName(url: URL): Promise<void> {
  if (await isLocalServer(url)) throw blockedError(url, 'leads to a local address')
}

function readHost({ hostname }: URL): string {
  return hostname.replace(/^\[|\]$/g, '')
}

async function findAddresses(url: URL, name: string, network: Network): Promise<LookupAddress[]> {
  const addresses = await network.lookup(name).catch((error) => {
    throw blockedError(url, `could not resolve hostname "${name}" (${formatError(error)})`)
  })
  if (addresses.length === 0) throw blockedError(url, `resolves to no addresses ("${name}")`)
  const blocked = addresses.find(({ address }) => network.isBlockedIp(address))
  if (blocked) throw blockedAddressError(url, blocked.address)
  return addresses
}

function blockedAddressError(url: URL, address: string): Error {
  return blockedError(url, `resolves to a private/loopback/link-local address (${address})`)
}

function blockedError({ href }: URL, reason: string): Error {
  return new Error(`Blocked SSRF attempt: ${href} ${reason}`)
}
