import { createHash } from 'node:crypto'
import type { Monitor } from '@loomdesk/ipc/areas/monitor'

/** What a source has to say that nobody has read. Whole lines, where there are any. */
export interface Reading {
  text: string
  /** Where the next reading goes on once this one has been judged. */
  cursor: number
  /** The digest of the text before that cursor, for a source whose text may change. */
  digest?: string
  /** Nothing more will ever come. */
  isOver?: boolean
}

export type ReadMonitor = Pick<Monitor, 'cursor' | 'monitorId' | 'sessionId' | 'source'> & Pick<Reading, 'digest'>

/** How many characters before a cursor the digest covers. */
export const KNOWN_CHARS = 64 * 1024

/** Answers what stands behind the monitor's cursor in a text. It may have changed without growing: then all of it is new. */
export function readOn(text: string, { cursor, digest }: ReadMonitor): Reading | undefined {
  if (text.length < cursor) return undefined
  const isUnchanged = digest === undefined || digest === digestAt(text, cursor)
  const begin = isUnchanged ? cursor : 0
  const lineEnd = text.lastIndexOf('\n') + 1
  const end = lineEnd > begin ? lineEnd : text.length
  return { text: text.slice(begin, end), cursor: end, digest: digestAt(text, end) }
}

export function digestAt(text: string, end: number): string {
  const known = text.slice(Math.max(0, end - KNOWN_CHARS), end)
  return createHash('sha256').update(known).digest('base64')
}
