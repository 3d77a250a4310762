import { useEffect } from 'react'
import { invoke } from '../../ipc/index.ts'

/** Has the main process tell of all that changes in the session's folder, with the event "files-changed". */
export function useFollowedFiles(sessionId: string): void {
  useEffect(() => {
    // What a session on another machine works on cannot be followed.
    invoke('fs:follow', { sessionId }).catch(() => {})
  }, [sessionId])
}
