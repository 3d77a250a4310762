import { invoke, onEvent } from '../../ipc/index.ts'
import { SharedReading } from '../../store/index.ts'

/** Limits change from turn to turn, also by what people do elsewhere with the same account. */
const POLL_MS = 30_000

/** What each account took this month, and what it has left. */
export const usageReport = new SharedReading({ read: () => invoke('usage:report'), follow: followRecording })

/** What was recorded, day by day. */
export const metricsHistory = new SharedReading({ read: () => invoke('metrics:read'), follow: followRecording })

/** What is known of the limits of a session's account. */
export function readSessionLimits(sessionId: string | undefined) {
  return new SharedReading({
    read: async () => (sessionId === undefined ? undefined : invoke('usage:overview', { sessionId })),
    follow(onChange) {
      const timer = setInterval(onChange, POLL_MS)
      const stop = followTurns(sessionId, onChange)
      return () => {
        clearInterval(timer)
        stop()
      }
    },
  })
}

/** What each turn of a session took. */
export function readSessionTurns(sessionId: string) {
  return new SharedReading({
    read: () => invoke('session:readTurns', { sessionId }),
    follow: (onChange) => followTurns(sessionId, onChange),
  })
}

function followTurns(sessionId: string | undefined, onTurnEnd: () => void): () => void {
  return onEvent((event) => {
    if (event.kind === 'session-turn' && event.sessionId === sessionId) onTurnEnd()
  })
}

function followRecording(onChange: () => void): () => void {
  const timer = setInterval(onChange, POLL_MS)
  const stop = onEvent((event) => {
    if (event.kind === 'config-changed' && event.payload.keys.some((key) => key.startsWith('metrics.'))) onChange()
  })
  return () => {
    clearInterval(timer)
    stop()
  }
}
