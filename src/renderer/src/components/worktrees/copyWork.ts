import { invoke } from '../../ipc/index.ts'
import { SharedReading, storePerKey } from '../../store/index.ts'
import { followFolder } from '../sessions/followFolder.ts'

/** What a session has in its copy that is not merged. */
export const copyWorkOf = storePerKey(
  (sessionId) =>
    new SharedReading({
      read: () => invoke('worktree:findWork', { sessionId }),
      follow: (onChange) => followFolder(sessionId, onChange),
    }),
)
