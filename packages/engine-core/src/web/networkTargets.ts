import { isRecord } from '@loomdesk/engine-shared'
import { isLocalUrl } from './networkGuard.ts'

/** The fields of a tool's input in which addresses stand, in lower case. */
const addressFields = new Set(['address', 'endpoint', 'host', 'href', 'target', 'uri', 'url'])

/** Finds the texts that stand in such fields of an input, in lists as well. */
export function collectStrings(value: unknown, field = ''): string[] {
  if (typeof value === 'string') return addressFields.has(field.toLowerCase()) ? [value] : []
  if (Array.isArray(value)) return value.flatMap((item) => collectStrings(item, field))
  if (!isRecord(value)) return []
  return Object.entries(value).flatMap(([name, member]) => collectStrings(member, name))
}

/** Whether an address leads into a private network by its own words. No name is looked up. */
export function isPrivateNetworkTarget(text: string): boolean {
  const url = URL.parse(text)
  if (!url) return false
  const isPrivateName = /(?:^localhost\.localdomain|\.(?:internal|local|localhost)|^localhost\.)\.?$/.test(url.hostname)
  return isPrivateName || isLocalUrl(url)
}
