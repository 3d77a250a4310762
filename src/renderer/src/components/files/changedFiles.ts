import type { ChangedFile } from '@loomdesk/ipc/areas/git'
import { invoke } from '../../ipc/index.ts'
import { SharedReading, storePerKey } from '../../store/index.ts'
import { followFolder } from '../sessions/followFolder.ts'

/** The files that differ from the last commit. There are none without a repository. */
export const changedFilesOf = storePerKey(
  (sessionId) =>
    new SharedReading<readonly ChangedFile[]>({
      read: () => invoke('git:changes', { sessionId }).catch(() => []),
      follow: (onChange) => followFolder(sessionId, onChange),
    }),
)
