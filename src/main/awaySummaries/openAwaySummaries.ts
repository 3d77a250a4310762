/*
 * Serves one channel that answers with a session's summary for the device that asks, and feeds
 * those summaries from the engine's events. Both sides share one AwaySummaries instance: the
 * session module records into it and drops removed sessions, while the channel reads it and can
 * mark a summary read.
 */
import { awayChannels } from '@loomdesk/ipc/areas/away'
import { LOCAL_DEVICE_ID, serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'
import { AwaySummaries } from './awaySummaries.ts'
import { projectAwaySummary } from './awaySummary.ts'

interface Needs extends Pick<ServiceBase, 'dataDir' | 'log' | 'now'> {
  sessions: Pick<SessionManager, 'store'>
}

/** Opens what tells devices in one line what a session has done while nobody looked. */
export function openAwaySummaries({ sessions, log, ...base }: Needs) {
  const summaries = new AwaySummaries({ ...base, log })
  const channels = serve(awayChannels, {
    async 'away:summary'({ sessionId, markRead }, { deviceId }) {
      const { state } = sessions.store.requireRecord(sessionId)
      const summary = summaries.summarize(sessionId, deviceId, { isWaiting: state === 'waiting_approval' })
      const surface = deviceId === LOCAL_DEVICE_ID ? 'desktop' : 'remote'
      const answer = projectAwaySummary(summary, surface, deviceId, summaries)
      // The answer is projected before the mark is set, and a mark that fails rejects the whole
      // call.
      if (markRead) await summaries.markAwaySummaryRead(deviceId, summary)
      return answer
    },
  })
  const sessionModule: SessionModule = {
    async onEngineEvent(sessionId, { type, payload }) {
      // Events of squad agents and of child agents are passed over, so they never reach the
      // summary.
      if (type !== 'agent_event' || payload.squadAgentId || payload.event.parentAgentId) return
      try {
        await summaries.record(sessionId, payload.event)
      } catch (error) {
        log.warn({ err: error, sessionId }, 'What the session has done was not noted')
      }
    },
    removal: { name: 'away', remove: (sessionIds) => sessionIds.forEach((id) => summaries.delete(id)) },
  }
  return { channels, sessionModule }
}
