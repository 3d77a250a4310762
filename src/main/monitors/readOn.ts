import { createHash } from 'node:crypto'
import type { Reading, ReadMonitor } from './monitorSources.ts'

/** By so many characters before a cursor, its place is known again. */
export const KNOWN_CHARS = 64 * 1024

/**
 * Answers what stands behind the monitor's cursor in a text, of which so many characters were left out at the beginning. The
 * text may have changed without growing. Then all of it is new, or nothing can be said when a part is missing.
 */
export function readOn(text: string, { cursor, digest }: ReadMonitor, skipped = 0): Reading | undefined {
  const known = cursor - skipped
  if (text.length < known) return undefined
  const isUnchanged = digest === undefined || digest === digestAt(text, known)
  if (!isUnchanged && skipped > 0) return undefined
  const begin = isUnchanged ? known : 0
  const lineEnd = text.lastIndexOf('\n') + 1
  const end = lineEnd > begin ? lineEnd : text.length
  return { text: text.slice(begin, end), cursor: skipped + end, digest: digestAt(text, end) }
}

function digestAt(text: string, end: number): string {
  const known = text.slice(Math.max(0, end - KNOWN_CHARS), end)
  return createHash('sha256').update(known).digest('base64')
}
