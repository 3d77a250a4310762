import { jsonrepair } from 'jsonrepair'

/**
 * Tried in this order. The general repair takes a quoted word inside an unquoted shell command for a new member, and so
 * makes another command of it: what only lacks its quotes is mended before.
 */
const strategies: ((text: string) => unknown)[] = [
  (text) => JSON.parse(text),
  repairBareObjectValue,
  (text) => JSON.parse(jsonrepair(text)),
]

/**
 * Reads an object or a list that a model wrote, broken JSON included. Whatever cannot be read comes back as it was
 * given. A text that was cut off is completed, so ask first whether the answer reached its end.
 */
export function parseJsonStream(input: unknown): unknown {
  if (typeof input !== 'string') return input
  const text = input.trimStart()
  if (!text.startsWith('{') && !text.startsWith('[')) return input
  for (const strategy of strategies) {
    try {
      const value = strategy(text)
      if (value !== undefined) return value
    } catch {
      // The next strategy may read it.
    }
  }
  return input
}

/** One member with a value that neither starts with a quote nor is a Python literal. */
const BARE_OBJECT_RE = /^\{\s*"((?:[^"\\]|\\.)*)"\s*:(?!\s*(?:['`‘’“”]|(?:True|False|None)\s*\}))([^]*)\}\s*$/

/** Another member begins after a comma, or after a number or literal whose comma is missing. */
const FURTHER_MEMBER = /(?:,|^(?:-?[\d.]+|true|false|null))\s*"(?:[^"\\]|\\.)*"\s*:/

/** Mends `{"command": ls -la}`. Throws when the name is no JSON string. */
function repairBareObjectValue(text: string): Record<string, string> | undefined {
  const [, name, rawValue = ''] = BARE_OBJECT_RE.exec(text) ?? []
  const value = withoutTrailingComma(rawValue.trim())
  if (name === undefined || value === '' || readsAsJson(value) || FURTHER_MEMBER.test(value)) return undefined
  return { [JSON.parse(`"${name}"`)]: value }
}

function readsAsJson(value: string): boolean {
  return /^["{[]/.test(value) || ['true', 'false', 'null'].includes(value) || Number.isFinite(Number(value))
}

function withoutTrailingComma(value: string): string {
  return value.endsWith(',') ? value.slice(0, -1).trimEnd() : value
}
