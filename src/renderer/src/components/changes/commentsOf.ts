import type { LineComment } from '@loomdesk/ipc/areas/comment'
import { invoke, onEvent, onReconnect } from '../../ipc/index.ts'
import { SharedReading } from '../../store/index.ts'

const readings = new Map<string, SharedReading<readonly LineComment[]>>()

/** What has been said about the lines that a session has changed, the oldest first. */
export function commentsOf(sessionId: string): SharedReading<readonly LineComment[]> {
  const reading = readings.get(sessionId) ?? open(sessionId)
  readings.set(sessionId, reading)
  return reading
}

export const isWaiting = ({ status }: LineComment): boolean => status === 'open'

function open(followedId: string): SharedReading<readonly LineComment[]> {
  const reading = new SharedReading<readonly LineComment[]>({
    read: () => invoke('comment:list', { sessionId: followedId }),
    follow(onChange) {
      const stops = [
        onEvent((event) => {
          if (event.kind === 'comments-changed' && event.sessionId === followedId) {
            reading.publish(event.payload.comments)
          }
        }),
        onReconnect(onChange),
      ]
      return () => stops.forEach((stop) => stop())
    },
  })
  return reading
}
