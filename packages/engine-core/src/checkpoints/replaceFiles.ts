import type { RewindPlan } from './rewindJournal.ts'
import type { WorkspaceHistory } from './workspaceHistory.ts'

type Change = Pick<RewindPlan, 'before' | 'target'>

/**
 * Puts files back, which `tree` has just captured. When somebody has saved one of them since, or when `follow` fails, all are
 * as before, and what was saved stays.
 */
export async function replaceFiles(
  workspace: WorkspaceHistory,
  tree: string,
  change: Change,
  follow?: () => Promise<void>,
): Promise<void> {
  try {
    await workspace.restore(tree, change.target)
    await follow?.()
  } catch (error) {
    const { own } = await divideChanges(workspace, change, await workspace.capture())
    await workspace.restorePaths(change.before, own)
    throw error
  }
}

/** Whether somebody has changed files since an undo was cut short. What it has done itself is no such change. */
export async function isChangedByOthers(workspace: WorkspaceHistory, change: Change, tree: string): Promise<boolean> {
  return (await divideChanges(workspace, change, tree)).others.length > 0
}

/** The paths that differ from the state before, by who has changed them. */
async function divideChanges(workspace: WorkspaceHistory, { before, target }: Change, tree: string) {
  const undone = new Set(await workspace.listDifferences(before, target))
  const fromTarget = new Set(await workspace.listDifferences(target, tree))
  const changed = await workspace.listDifferences(before, tree)
  const { own = [], others = [] } = Object.groupBy(changed, (path) =>
    undone.has(path) && (!fromTarget.has(path) || workspace.isHalfWritten(path)) ? 'own' : 'others',
  )
  return { own, others }
}
