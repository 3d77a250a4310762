import { OpenRows } from '../ui/Collapsible.tsx'

/** What a person finds again when they come back to a conversation. It lasts as long as the page. */
interface LeftConversation {
  /** See `OpenRowsContext`. */
  openRows: OpenRows
  /** Absent for who has read to the end. */
  place?: ReadingPlace
}

export interface ReadingPlace {
  /** The row at the upper edge. Another one may stand at its index by now, which the key tells. */
  index: number
  key: string
  /** How much of it was above the edge, in pixels. */
  offset: number
}

const conversations = new Map<string, LeftConversation>()

export function findLeftConversation(sessionId: string): LeftConversation {
  const known = conversations.get(sessionId) ?? { openRows: new OpenRows() }
  conversations.set(sessionId, known)
  return known
}
