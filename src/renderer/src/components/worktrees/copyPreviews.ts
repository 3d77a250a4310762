import { invoke } from '../../ipc/index.ts'
import { onReturn, SharedReading, storePerKey } from '../../store/index.ts'
import { branchSuffix, worktreeBranchName } from '../../../../shared/branchName.ts'

/** What a copy of a folder would begin with. Null where there can be none. */
export const copyPreviewOf = storePerKey(
  (folder) => new SharedReading({ read: () => invoke('worktree:preview', { projectPath: folder }), follow: onReturn }),
)

/** What a new session says of its copy. Nothing where the folder has none. */
export async function planCopy(folder: string, baseBranch: string, task: string) {
  const reading = copyPreviewOf(folder)
  // The preview may not have been read yet.
  if (reading.getState().value === undefined) await reading.reload()
  const { value, error } = reading.getState()
  // Without a preview, the session must not begin in the person's own files instead.
  if (value === undefined) throw new Error(error ?? '')
  if (value === null) return undefined
  return {
    createWorktree: true,
    worktreeBranch: worktreeBranchName(task, branchSuffix()),
    ...(baseBranch !== '' && { baseBranch }),
  }
}
