import { isRecord } from '@loomdesk/engine-shared/browser'

/** What people read of a file that an agent wants to make, line by line: no sizes and no kinds of its parts. */
export function listTexts(part: unknown): string[] {
  if (typeof part === 'string') return [part]
  if (Array.isArray(part)) return part.every(isCell) ? [part.map(writeCell).join(' · ')] : part.flatMap(listTexts)
  if (!isRecord(part)) return []
  const { format: _format, type: _type, title, columnWidths: _widths, ...others } = part
  // The title of the whole artifact is the name of its file already.
  return Object.values('format' in part ? others : { title, ...others }).flatMap(listTexts)
}

const isCell = (part: unknown) => (isRecord(part) ? 'formula' in part : !Array.isArray(part))

function writeCell(cell: unknown): string {
  if (typeof cell === 'string') return cell
  return isRecord(cell) ? `=${String(cell.formula)}` : JSON.stringify(cell ?? '')
}
