import { join, resolve } from 'node:path'
import { captureFiles, copyIndex, runGit, snapshotSettings } from '@loomdesk/engine-core/git'
import { withTemporaryFolder } from '@loomdesk/engine-shared/storage'
import { SNAPSHOT_MESSAGE } from './findWork.ts'

/** All files of a checkout as they are, committed or not. */
export interface Snapshot {
  /** The commit on which they stand, and its files. */
  head: string
  committed: string
  tree: string
}

/** Answers a commit of all files as they are, beside branches and index. */
export async function takeSnapshot(checkout: string): Promise<string> {
  return commitSnapshot(checkout, await captureCheckout(checkout))
}

/** The last commit itself, where that holds them all. */
export async function commitSnapshot(checkout: string, { head, committed, tree }: Snapshot): Promise<string> {
  if (tree === committed) return head
  const args = ['commit-tree', tree, '-p', head, '-m', SNAPSHOT_MESSAGE]
  return (await runGit(checkout, args, { settings: snapshotSettings })).stdout.trim()
}

export function captureCheckout(checkout: string): Promise<Snapshot> {
  return withTemporaryFolder(async (folder) => {
    const { stdout } = await runGit(checkout, ['rev-parse', '--git-path', 'index', 'HEAD', 'HEAD^{tree}'])
    const [path = '', head = '', committed = ''] = stdout.split(/\r?\n/)
    const index = join(folder, 'index')
    await copyIndex(resolve(checkout, path), index)
    return { head, committed, tree: await captureFiles(checkout, index) }
  })
}
