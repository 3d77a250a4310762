import { join } from 'node:path'
import type { WorkspaceDiffEntry } from '@loomdesk/engine-shared'
import type { FileChange, WorkspaceHistory } from './workspaceHistory.ts'

/** Nobody reads a longer text side by side with another, nor more of them. */
const LIMITS = { maxBytes: 1024 * 1024, maxTotalBytes: 64 * 1024 * 1024 }

interface Differences {
  folder: string
  changes: readonly FileChange[]
  /** Files that one of the states has not taken in because of their size. */
  large: readonly ({ path: string } & Pick<WorkspaceDiffEntry, 'leftExists' | 'rightExists'>)[]
}

/** Describes how files differ, in the order of their paths. */
export async function buildWorkspaceDiff(
  workspace: WorkspaceHistory,
  { folder, changes, large }: Differences,
): Promise<WorkspaceDiffEntry[]> {
  const ids = new Set(changes.flatMap((change) => [change.left ?? [], change.right ?? []].flat()))
  const texts = await workspace.readTexts([...ids], LIMITS)
  const read = (id: string | undefined) => (id === undefined ? undefined : texts.get(id)) ?? { text: '' }
  const entries = changes.map((change): WorkspaceDiffEntry => {
    const [before, after] = [read(change.left), read(change.right)]
    const leftOut = before.leftOut ?? after.leftOut
    return {
      ...describe(folder, change.path, change.left !== undefined, change.right !== undefined),
      ...(leftOut ? { leftOut } : { leftContent: before.text, rightContent: after.text }),
    }
  })
  const unread = large.map(({ path, leftExists, rightExists }): WorkspaceDiffEntry => {
    return { ...describe(folder, path, leftExists, rightExists), leftOut: 'large' }
  })
  return [...entries, ...unread].toSorted((a, b) => a.relativePath.localeCompare(b.relativePath))
}

function describe(folder: string, relativePath: string, leftExists: boolean, rightExists: boolean): WorkspaceDiffEntry {
  const change = !leftExists ? 'added' : rightExists ? 'modified' : 'deleted'
  const filePath = join(folder, relativePath)
  return { filePath, relativePath, change, leftExists, rightExists, leftContent: '', rightContent: '' }
}
