/*
 * Gives a project a single sidebar line as long as its folder holds an artifact owned by that
 * project. Each project has its own store, which follows the shared folder reading while in use
 * and stops with it.
 */
import type { BranchLine, BranchPlace } from '../../contributions/index.ts'
import { Store, storePerKey } from '../../store/index.ts'
import { artifactFolderOf } from './artifactFolder.ts'

export interface ArtifactBranchLine extends BranchLine {
  projectId: string
}

const branchOf = storePerKey((projectId) => {
  const folder = artifactFolderOf({ projectId })
  // Built once, so each update sets the same array and not an equal new one.
  const line = [{ key: `artifacts:${projectId}`, projectId }]
  const store = new Store<readonly ArtifactBranchLine[]>([], () => {
    const update = () => {
      const { value } = folder.getState()
      store.set(value?.artifacts.some(({ owner }) => owner.projectId === projectId) ? line : none)
    }
    const stop = folder.subscribe(update)
    update()
    return stop
  })
  return store
})

const none: readonly ArtifactBranchLine[] = []
const nothing = new Store(none)

/** One line below a project that has artifacts, which also leads to them when it has no conversation. */
export const artifactBranch = ({ projectId }: BranchPlace) => (projectId === undefined ? nothing : branchOf(projectId))
