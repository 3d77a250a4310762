import type { LineComment } from '@loomdesk/ipc/areas/comment'
import { invoke, onEvent } from '../../ipc/index.ts'
import { SharedReading, storePerKey } from '../../store/index.ts'

/** What has been said about the lines that a session has changed, the oldest first. */
export const commentsOf = storePerKey((followedId) => {
  const reading = new SharedReading<readonly LineComment[]>({
    read: () => invoke('comment:list', { sessionId: followedId }),
    follow: () =>
      onEvent((event) => {
        if (event.kind === 'comments-changed' && event.sessionId === followedId) reading.publish(event.payload.comments)
      }),
  })
  return reading
})

export const isWaiting = ({ status }: LineComment): boolean => status === 'open'
