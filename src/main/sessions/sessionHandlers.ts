/*
 * Connects the session and storage channels to the parts of `sessions` that do the work. Most
 * handlers only unpack the request and pass it on; a few combine several calls, where the order
 * matters. All of them are wrapped at the end, so that a request first waits for startup and
 * reaches its handler only when that succeeds.
 */
import { sessionChannels, type SessionListEntry, type SessionSummary } from '@loomdesk/ipc/areas/session'
import { sessionStorageChannels } from '@loomdesk/ipc/areas/sessionStorage'
import { serve, type ServedChannel } from '../ipc/index.ts'
import { type NewSessionNeeds, openNewSession } from './newSessions.ts'

export interface SessionHandlerNeeds extends NewSessionNeeds {
  /** Says in which of their folders something is not committed. */
  markWorkspaces?(sessions: readonly SessionSummary[]): Promise<SessionListEntry[]>
}

export function buildSessionHandlers(needs: SessionHandlerNeeds) {
  const { sessions, markWorkspaces } = needs
  const channels = serve(sessionChannels, {
    'session:list': (input) => {
      const listed = sessions.store.list(input?.includeArchived)
      // Without `markWorkspaces` the plain summaries are the answer.
      return markWorkspaces?.(listed) ?? listed
    },
    'session:create': (input) => openNewSession(needs, input),
    'session:get': ({ sessionId }) => sessions.store.get(sessionId),
    'session:snapshot': ({ sessionId }) => sessions.readSnapshot(sessionId),
    'session:readMessages': ({ sessionId }) => sessions.transcripts.readMessages(sessionId),
    'session:search': (search) => sessions.searchMessages(search),
    'session:readTurns': ({ sessionId }) => sessions.turnLog.read(sessionId),
    'session:defaultModel': () => sessions.creation.getDefaultModel() ?? null,
    'session:send': (message) => sessions.delivery.send(message),
    'session:retry': (retry) => sessions.delivery.retry(retry),
    'session:stop': ({ sessionId }) => sessions.endings.stop(sessionId),
    'session:delete': async ({ sessionId, removeWorktree }) => {
      // Only the failures of the report go back to the caller. When the deletion itself fails, the
      // request rejects instead.
      const { failures } = await sessions.endings.deleteSession(sessionId, removeWorktree)
      return { failures }
    },
    'session:rename': ({ sessionId, title }) => sessions.changes.rename(sessionId, title),
    'session:setRole'({ sessionId, role }) {
      sessions.changes.setRole(sessionId, role)
      // A running engine keeps the role it was started with. Renewing raises the revision, say
      // from 0 to 1, so an engine started at 0 counts as outdated and starts anew before the next
      // turn. It comes second, so a role change that throws renews nothing.
      sessions.engines.renew(sessionId)
    },
    'session:archive': ({ sessionId, archived }) => sessions.endings.setArchived(sessionId, archived),
    'session:markReviewed': ({ sessionId }) => sessions.changes.markReviewed(sessionId),
    'session:setMode': ({ sessionId, mode }) => sessions.changes.setMode(sessionId, mode),
    'session:setModel': (input) => sessions.settings.setModel(input),
    'session:setEffort': async ({ sessionId, ...selection }) => {
      // The effort is remembered for the provider only after the session has accepted it, so a
      // refused selection is not remembered. `selection` holds everything in the request except
      // the session id.
      await sessions.settings.setEffort(sessionId, selection)
      const providerId = sessions.store.get(sessionId)?.providerId
      // A session that is gone or has no provider leaves nothing to remember the choice under, and
      // the request still succeeds.
      if (providerId !== undefined) await sessions.modelChoice.rememberEffort(providerId, selection)
    },
    'session:setFastMode': ({ sessionId, enabled }) => sessions.settings.setFastMode(sessionId, enabled),
    'session:setContextWindow': ({ sessionId, contextWindow }) =>
      sessions.settings.setContextWindow(sessionId, contextWindow),
    'session:compact': ({ sessionId }) => sessions.compactions.compact(sessionId),
    'session:pruneHistory': ({ sessionId, targetTokens }) => sessions.compactions.pruneHistory(sessionId, targetTokens),
    'session:setSpendLimit': ({ sessionId, spendLimitUsd }) =>
      sessions.settings.setSpendLimit(sessionId, spendLimitUsd),
    'session:queueUpdate': ({ prompt, ...reference }) => sessions.queue.updatePendingPrompt(reference, prompt),
    'session:queueDelete': (reference) => sessions.queue.deletePendingPrompt(reference),
    'session:queueSteer': (reference) => sessions.queue.steerPendingPrompt(reference),
    'session:queueSend': ({ sessionId }) => sessions.delivery.sendWaiting(sessionId),
    'session:queueReorder': ({ sessionId, expectedOrder, order }) =>
      sessions.queue.reorderPendingPrompts(sessionId, expectedOrder, order),
  })
  const storage = serve(sessionStorageChannels, {
    'session:storageList': () => sessions.listStorage(),
    'session:storageDelete': ({ sessionIds }) => sessions.deleteStorage(sessionIds),
  })
  // `waitUntilReady` is called anew for each request, not once here, so building the handlers does
  // not wait for startup.
  return waitFor(() => sessions.startup.waitUntilReady(), { ...channels, ...storage })
}

/** Lets every request wait, so that none meets a session that is being repaired. */
function waitFor<Channels extends Record<string, ServedChannel>>(ready: () => Promise<void>, channels: Channels) {
  const waiting = Object.entries(channels).map(([name, channel]): [string, ServedChannel] => [
    name,
    { ...channel, handle: async (request, context) => (await ready(), channel.handle(request, context)) },
  ])
  // `Object.fromEntries` loses the channel names from the type. The cast restores them, which
  // holds because the names are carried over unchanged.
  return Object.fromEntries(waiting) as Channels
}
