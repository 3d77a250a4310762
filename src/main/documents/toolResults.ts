import type { CellValue, Sheet } from '@loomdesk/ipc/areas/documents'
import { isBinaryMime } from '../../shared/documents/documentMime.ts'
import type { FileDigests } from './hashFile.ts'
import type { ListedDocument } from './listDocuments.ts'

/** The longest result that models get. A text that is cut without a word is soon written back without its end. */
export const MAX_RESULT_CHARS = 80_000
const MAX_LISTED = 400

/** How many characters of a text a result can hold: line breaks and quotes take two. */
export function countFitting(text: string): number {
  let length = Math.min(text.length, MAX_RESULT_CHARS)
  while (JSON.stringify(text.slice(0, length)).length > MAX_RESULT_CHARS) length = Math.floor(length * 0.9)
  return length
}

interface ToolEntry extends Omit<ListedDocument, 'children' | 'realPath'> {
  digest?: string
  children?: ToolEntry[]
}

/** The uppermost entries of a large library. What lies below is listed by its path. */
export async function describeListing(listed: readonly ListedDocument[], digests: FileDigests) {
  const shown = new Set<ListedDocument>()
  let level = listed
  while (level.length > 0 && shown.size < MAX_LISTED) {
    for (const entry of level.slice(0, MAX_LISTED - shown.size)) shown.add(entry)
    level = level.flatMap(({ children = [] }) => children)
  }
  const files = [...shown].filter((entry) => entry.kind === 'file' && isReadWhole(entry))
  const known = new Map(
    (await digests.list(files.map(({ realPath }) => realPath))).map((digest, index) => [files[index], digest]),
  )
  const describe = (entries: readonly ListedDocument[]): ToolEntry[] =>
    entries
      .filter((entry) => shown.has(entry))
      .map((entry) => {
        const { children, realPath: _, ...common } = entry
        const digest = known.get(entry)
        const isListed = children?.every((child) => shown.has(child))
        return { ...common, ...(digest && { digest }), ...(isListed && { children: describe(children!) }) }
      })
  const entries = describe(listed)
  const omitted = listed.length - entries.length
  return omitted > 0 ? { entries, omitted, hint: 'Search, or list single folders.' } : entries
}

/** The digest of one that a reading cuts would let an agent write back only what it has seen. */
function isReadWhole({ bytes, mime }: ListedDocument): boolean {
  return bytes < MAX_RESULT_CHARS || isBinaryMime(mime)
}

/** Keeps as many rows as a result can hold, with the formulas in them. */
export function cutSheet({ rows, formulas, ...sheet }: Sheet, maxRows: number, maxChars: number): Sheet {
  let chars = 0
  const fits = (row: readonly CellValue[]) => (chars += JSON.stringify(row).length) < maxChars
  const end = rows.slice(0, maxRows).findIndex((row) => !fits(row))
  const count = Math.min(maxRows, end === -1 ? rows.length : end)
  const shown = Object.entries(formulas).filter(([cell]) => Number(cell.replace(/^\D+/, '')) <= count)
  return { ...sheet, rows: rows.slice(0, count), formulas: Object.fromEntries(shown) }
}
