import { localizedError } from '@loomdesk/ipc'
import type { CompactionStore } from './compactionStore.ts'
import type { SessionChanges } from './sessionChanges.ts'
import type { SessionServices } from './sessionServices.ts'
import { withoutContextMessages } from './transcripts.ts'
import type { TurnLog } from './turnLog.ts'
import type { WaitingMessages } from './waitingMessages.ts'

interface Needs extends Pick<SessionServices, 'broadcast' | 'engine' | 'log' | 'modules'> {
  changes: SessionChanges
  compactionStore: CompactionStore
  turnLog: TurnLog
  waiting: WaitingMessages
}

/**
 * Takes a message and all behind it out of a session at rest, for people and for its agent, as if it had never been sent. Call
 * it inside of `access.change`.
 */
export async function cutConversation(needs: Needs, sessionId: string, messageId: string): Promise<void> {
  const { broadcast, changes, compactionStore, engine, log, modules, turnLog, waiting } = needs
  await waiting.forgetDelivered(sessionId)
  const messages = await engine.engine.readMessages(sessionId)
  const place = messages.findIndex(({ id }) => id === messageId)
  const removed = messages[place]
  if (!removed) throw localizedError('The message is no longer there.', 'sessionRefusal.messageGone')
  const remaining = messages.slice(0, place)
  const { ts: since = Infinity } = removed
  await engine.engine.replaceMessages(sessionId, remaining)
  const followers = [
    () => turnLog.cut(sessionId, withoutContextMessages(remaining).length),
    () => compactionStore.cut(sessionId, since),
    async () => changes.update(sessionId, () => ({ state: 'idle', recovery: undefined, pendingReview: false })),
    ...modules.map((module) => async () => module.onConversationCut?.(sessionId, remaining, since)),
  ]
  // From here on the messages are gone, whatever else goes wrong.
  for (const result of await Promise.allSettled(followers.map((follow) => follow()))) {
    if (result.status === 'rejected')
      log.error({ err: result.reason, sessionId }, 'Something still tells of messages that are gone')
  }
  broadcast({ kind: 'session-message', sessionId, payload: { message: remaining.at(-1) } })
}
