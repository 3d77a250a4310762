import { invoke } from '../../ipc/index.ts'
import { SharedReading, storePerKey } from '../../store/index.ts'

/** The checkouts of a project. One that is locked is in use elsewhere, or put aside. Whoever changes them reads them again. */
export const worktreesOf = storePerKey(
  (projectPath) =>
    new SharedReading({
      read: async () => (await invoke('worktree:list', { projectPath })).filter(({ isLocked }) => !isLocked),
    }),
)
