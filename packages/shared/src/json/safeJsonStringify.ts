import { plainText } from './plainText.ts'

/** JSON text of any value. Big integers become their digits, and an object inside itself becomes "[Circular]". */
export function safeJsonStringify(input: unknown): string {
  try {
    return toText(JSON.stringify(input))
  } catch {
    // Slower, so only where the plain way fails.
  }
  try {
    return toText(JSON.stringify(input, createReplacer()))
  } catch {
    return plainText(input)
  }
}

/** The declared type leaves out that functions, symbols and nothing have no JSON text. */
function toText(json: string | undefined): string {
  return json ?? 'null'
}

function createReplacer(): (this: unknown, key: string, value: unknown) => unknown {
  const ancestors: unknown[] = []
  return function replace(_key, value) {
    if (typeof value === 'bigint') return value.toString()
    if (typeof value !== 'object' || value === null) return value
    while (ancestors.length > 0 && ancestors.at(-1) !== this) ancestors.pop()
    if (ancestors.includes(value)) return '[Circular]'
    ancestors.push(value)
    return value
  }
}
