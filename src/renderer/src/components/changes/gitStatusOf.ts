import { invoke } from '../../ipc/index.ts'
import { SharedReading, storePerKey } from '../../store/index.ts'
import { followFolder } from '../sessions/followFolder.ts'

/** The branch that a session works on, and how much has changed since its last commit. Null without a repository. */
export const gitStatusOf = storePerKey(
  (sessionId) =>
    new SharedReading({
      read: () => invoke('git:status', { sessionId }),
      follow: (onChange) => followFolder(sessionId, onChange),
    }),
)

/** The hooks of the repository that a commit runs. */
export const commitHooksOf = storePerKey(
  (sessionId) => new SharedReading({ read: () => invoke('git:commitHooks', { sessionId }) }),
)
