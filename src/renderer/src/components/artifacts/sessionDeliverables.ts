import type { SessionDeliverable } from '@loomdesk/ipc/areas/deliverables'
import { invoke, onEvent } from '../../ipc/index.ts'
import { joinStops, onReturn, SharedReading, storePerKey } from '../../store/index.ts'

/** What the tools of a session have kept for the person. */
export const sessionDeliverablesOf = storePerKey(
  (sessionId) =>
    new SharedReading<readonly SessionDeliverable[]>({
      read: () => invoke('session:artifactList', { sessionId }),
      follow: (onChange) => followDeliverables((changedId = sessionId) => changedId === sessionId && onChange()),
    }),
)

/** Calls back with the session whose tools have kept something, or without one when it may be any. */
export function followDeliverables(onChange: (sessionId?: string) => void): () => void {
  return joinStops([
    onReturn(() => onChange()),
    onEvent(({ kind, sessionId }) => kind === 'deliverables-changed' && onChange(sessionId)),
  ])
}
