import { readSideQuestion } from '@loomdesk/engine-core/side-questions'
import { type ProviderMessage, TRUNCATE_MARKER_DEFAULT, truncateMiddleByChars } from '@loomdesk/engine-shared'
import { type SessionManager, type SessionRecord, textOf } from '../sessions/index.ts'

/** A long message would fill the window of a small model. */
const MAX_CONTEXT_TEXT = 4000

/** The conversation beside which a session answers, if it does. It pays for the question, also for one about another question. */
export function findConversation(
  store: Pick<SessionManager['store'], 'rawRecord'>,
  sessionId: string,
): SessionRecord | undefined {
  const fork = readSideQuestion(store.rawRecord(sessionId)?.metadata)
  return fork && (findConversation(store, fork.parentSessionId) ?? store.rawRecord(fork.parentSessionId))
}

interface ContextItem {
  messageId: string
  role: string
  text: string
}

/** The latest messages that say something. */
export function copyContext(messages: readonly ProviderMessage[], count: number): ContextItem[] {
  const items = messages.flatMap((message) => {
    const text = textOf(message)
    if (!message.id || text === '') return []
    const short = truncateMiddleByChars(text, MAX_CONTEXT_TEXT, TRUNCATE_MARKER_DEFAULT)
    return [{ messageId: message.id, role: message.role, text: short }]
  })
  return count === 0 ? [] : items.slice(-count)
}
