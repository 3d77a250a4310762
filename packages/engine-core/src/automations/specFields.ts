/*
 * Turns loosely typed input into checked field values, and values into stable texts. The
 * normalizers share one convention: undefined and null give undefined, so that a caller can tell
 * an absent field from a wrong one, which throws where there is a fixed set or range. The lists of
 * tools and extensions go through the same two steps, first cleaning and then comparing with the
 * known names.
 */
import { BUILTIN_TOOL_FACTORY_REGISTRY } from '../tools/toolFamilies.ts'
import type { CronExtensionKind } from './cronRecords.ts'

/** The words that a field may hold. As a record, it misses none of them. */
export type Words<Word extends string> = Readonly<Record<Word, true>>

/**
 * The type makes the compiler ask for an entry here when a kind is added, which keeps the check at
 * run time complete.
 */
const CRON_EXTENSION_KINDS: Words<CronExtensionKind> = { hooks: true, mcp: true, rules: true, skills: true }

/** A list, or a text with commas. Without an item it is absent, unless an empty list was meant. */
export function normalizeStringList(value: unknown, { preserveEmptyArray = false } = {}): string[] | undefined {
  const items: readonly unknown[] = Array.isArray(value) ? value : typeof value === 'string' ? value.split(',') : []
  // Items that are no text become '' and leave with the blank ones. The set keeps the first of
  // equal items in its place: "a, b,a," gives a and b.
  const texts = new Set(items.map((item) => (typeof item === 'string' ? item.trim() : '')))
  texts.delete('')
  return texts.size > 0 || (preserveEmptyArray && Array.isArray(value)) ? [...texts] : undefined
}

export function normalizeToolList(value: unknown): string[] | undefined {
  const known = BUILTIN_TOOL_FACTORY_REGISTRY.flatMap(({ descriptor }) => descriptor.headlessToolNames)
  return normalizeKnownList(value, known, 'tool')
}

export function normalizeExtensions(value: unknown): CronExtensionKind[] | undefined {
  return normalizeKnownList(value, Object.keys(CRON_EXTENSION_KINDS), 'extension') as CronExtensionKind[] | undefined
}

export function normalizeEnum<Word extends string>(
  value: unknown,
  allowed: Words<Word>,
  field: string,
): Word | undefined {
  if (value === undefined || value === null) return undefined
  const word = typeof value === 'string' ? value.trim().toLowerCase() : ''
  // A plain `in` would also accept inherited names such as "toString".
  if (!Object.hasOwn(allowed, word)) throw new Error(`${field} must be one of: ${Object.keys(allowed).join(', ')}`)
  return word as Word
}

export function requirePositiveInt(value: unknown, field: string, minimum = 1): number | undefined {
  if (value === undefined || value === null) return undefined
  // Numbers in text are not converted, so "3" throws just as 2.5 does.
  if (typeof value !== 'number' || !Number.isSafeInteger(value) || value < minimum) {
    throw new Error(`${field} must be a ${minimum === 0 ? 'non-negative' : 'positive'} integer`)
  }
  return value
}

/** The same text for the same contents, in whatever order they stand. */
export function stableStringify(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stableStringify).join(',')}]`
  // JSON.stringify gives no text for undefined, which would leave a gap in a list; null takes its
  // place.
  if (typeof value !== 'object' || value === null) return JSON.stringify(value ?? null)
  const entries = Object.entries(value).filter(([, member]) => member !== undefined)
  const members = entries
    .toSorted(([a], [b]) => (a < b ? -1 : 1))
    .map(([key, member]) => `${JSON.stringify(key)}:${stableStringify(member)}`)
  return `{${members.join(',')}}`
}

/** A short form of a name for files and ids: "Revisión diaria" becomes "revision-diaria". */
export function slugifyCronSpecName(name: string): string {
  // NFKD parts "ó" into "o" and its mark, and the mark is then removed. Without that the word
  // would break in two at the accent.
  const words = name
    .normalize('NFKD')
    .replaceAll(/\p{M}/gu, '')
    .toLowerCase()
    .match(/[a-z0-9]+/g)
  // The cut at 60 characters may fall just behind a hyphen, which is taken off again.
  return words?.join('-').slice(0, 60).replace(/-$/, '') ?? 'automation'
}

function normalizeKnownList(value: unknown, known: readonly string[], kind: string): string[] | undefined {
  const names = normalizeStringList(value, { preserveEmptyArray: true })
  // All unknown names are gathered before throwing, so one message tells of every one.
  const unknown = (names ?? []).filter((name) => !known.includes(name))
  if (unknown.length > 0) throw new Error(`unknown ${kind}(s): ${unknown.join(', ')}`)
  return names
}
