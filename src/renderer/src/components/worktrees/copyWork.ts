import { invoke } from '../../ipc/index.ts'
import { joinStops, SharedReading, Store, storePerKey } from '../../store/index.ts'
import { followFolder } from '../sessions/followFolder.ts'

/** What a session has in its copy that is not merged. */
export const copyWorkOf = storePerKey(
  (sessionId) =>
    new SharedReading({
      read: () => invoke('worktree:findWork', { sessionId }),
      follow: (onChange) => followFolder(sessionId, onChange),
    }),
)

/** What sessions that are deleted together have in copies and not merged. The key is their ids, joined with commas. */
export const deletedWorkOf = storePerKey((sessionIds) => {
  const ids = sessionIds.split(',')
  return new SharedReading({
    read: () => invoke('worktree:findWorkOfDeleted', { sessionIds: ids }),
    follow(onChange) {
      return joinStops(ids.map((id) => followFolder(id, onChange)))
    },
  })
})

/** The commits in a session's copy that the branch lacks from which it began. */
export const copyCommitsOf = storePerKey(
  (sessionId) =>
    new SharedReading({
      read: () => invoke('worktree:listCommits', { sessionId }),
      follow: (onChange) => followFolder(sessionId, onChange),
    }),
)

/** Why the work of a session could not be brought back. */
export const returnFailureOf = storePerKey(() => new Store<string | undefined>(undefined))
