import { withoutMarkup } from '../../../../shared/withoutMarkup.ts'
import type { ChatEvent } from './chatEvent.ts'

/** The row that shows the text of a message, or of a block of the running turn. */
export function findMatchedRow(rows: readonly ChatEvent[], messageId: string, query: string): ChatEvent | undefined {
  const own = rows.filter(
    ({ id }) => id === messageId || id.startsWith(`${messageId}-`) || id.endsWith(`-${messageId}`),
  )
  const needle = query.trim().toLowerCase()
  const holds = (text: string) => text.toLowerCase().includes(needle)
  return own.find((row) => holds(textOf(row)) || holds(withoutMarkup(textOf(row)))) ?? own[0]
}

function textOf(row: ChatEvent): string {
  if (row.kind === 'assistant') return row.markdown
  return row.kind === 'user' ? row.text : ''
}
