import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { localizedError } from '@loomdesk/ipc'
import { findHead, git } from './git.ts'
import { listChanges } from './gitDiff.ts'
import { statusDetailed } from './gitStatus.ts'
import { isMerging } from './isMerging.ts'

/**
 * Brings back what was last committed in the folder. New files go to the trash first, so that nothing is lost when that fails;
 * ignored ones stay.
 */
export async function discardChanges(folder: string, moveToTrash: (paths: string[]) => Promise<void>): Promise<void> {
  await refuseWhileMerging(folder)
  const [changes, { changedFiles, untracked }] = await Promise.all([listChanges(folder), statusDetailed(folder)])
  const added = changes.flatMap(({ kind, path }) => (kind === 'added' || kind === 'renamed' ? [path] : []))
  await moveToTrash(await joinWholeFolders(folder, added))
  if (changedFiles === untracked.length) return
  const restore = ['restore', '--source=HEAD', '--staged', '--worktree', '--', '.']
  const forget = ['rm', '-r', '--force', '--quiet', '--cached', '--', '.']
  await git(folder, (await findHead(folder)) ? restore : forget, { asPerson: true })
}

/** Fails in the middle of a merge. Without its changes, the next commit would say that they were merged. */
async function refuseWhileMerging(folder: string): Promise<void> {
  if (!(await isMerging(folder))) return
  const message = 'A merge or rebase is under way in this repository. Finish or abort it first.'
  throw localizedError(message, 'git.merging')
}

/** Names a folder in place of its files when there is nothing else in it. So it comes back from the trash in one piece. */
async function joinWholeFolders(folder: string, files: readonly string[]): Promise<string[]> {
  const tree: Tree = new Map()
  for (const file of files) {
    let place = tree
    for (const name of file.split('/')) {
      const inner: Tree = place.get(name) ?? new Map()
      place.set(name, inner)
      place = inner
    }
  }
  return (await joinWithin(folder, tree)).flat()
}

type Tree = Map<string, Tree>

function joinWithin(folder: string, tree: Tree): Promise<string[][]> {
  return Promise.all(
    [...tree].map(async ([name, inner]) => {
      const path = join(folder, name)
      if (inner.size === 0) return [path]
      const parts = await joinWithin(path, inner)
      const isWhole = parts.every((paths) => paths.length === 1) && (await readdir(path)).length === inner.size
      return isWhole ? [path] : parts.flat()
    }),
  )
}
