/*
 * Answers a search with one text for the agent, made from its own conversation and the earlier
 * ones. The conversations are read one after another, the current one first, and each that has
 * hits adds a section until the character budget is reached. What does not fit is named in the
 * text, so the agent can narrow its query.
 */
import type { ProviderMessage } from '@loomdesk/engine-shared'
import { searchSessionTranscript, TRANSCRIPT_TOTAL_CHAR_LIMIT } from '../sessions/index.ts'
import type { HistoryExecutor } from '../tools/index.ts'

/** Searches a conversation and those that it was handed off from, as its agent reads it. */
export function createHistorySearch(
  readMessages: (sessionId: string) => Promise<readonly ProviderMessage[]>,
): HistoryExecutor {
  return async (query, sessionId, maxResults, previousSessionIds) => {
    // The set drops repeats and keeps the order: s1 with earlier s2, s1, s3 gives s1, s2, s3.
    // Place 0 is thus the current session.
    const sessionIds = [...new Set([sessionId, ...previousSessionIds])]
    const sections: string[] = []
    let length = 0
    let searched = 0
    for (const [place, id] of sessionIds.entries()) {
      const found = searchSessionTranscript({ query, messages: await readMessages(id), maxResults })
      searched += found.searchedMessages
      if (found.hits.length === 0) continue
      const origin = place === 0 ? '' : ` [previous session ${id}]`
      const blocks = found.hits.map(
        ({ role, messageId, text, truncated }) =>
          `--- ${role} (${messageId})${origin}${truncated ? ' [truncated]' : ''}\n${text}`,
      )
      if (found.omitted > 0) blocks.push(sayLeftOut(`${found.omitted} more match(es)`))
      const section = blocks.join('\n\n')
      // The first section is kept whatever its length, so a search with hits does not end with
      // nothing but a note.
      if (length > 0 && length + section.length > TRANSCRIPT_TOTAL_CHAR_LIMIT) {
        // Counts this session and those after it, which are not read any more: place 2 of 4 gives
        // 2.
        sections.push(sayLeftOut(`Matches in ${sessionIds.length - place} earlier session(s)`))
        break
      }
      sections.push(section)
      length += section.length
    }
    if (sections.length > 0) return sections.join('\n\n')
    const earlier = sessionIds.length - 1
    const scope = earlier === 0 ? '' : ` across this session and ${earlier} earlier one(s)`
    return `No earlier message matches "${query}" (searched ${searched} messages${scope}).`
  }
}

function sayLeftOut(what: string): string {
  return `[${what} left out to stay within budget — narrow the query if you need them]`
}
