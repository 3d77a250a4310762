/*
 * Sums up one folder's git state, giving the same filters to the listing and the line count.
 */
import type { GitStatus } from '@loomdesk/ipc/areas/git'
import { readFilters } from './git.ts'
import { countLines } from './gitDiff.ts'
import { statusDetailed } from './gitStatus.ts'

export async function status(folder: string): Promise<GitStatus> {
  const filters = await readFilters(folder)
  const listed = await statusDetailed(folder, filters)
  const { branch, ahead, behind, untracked, clean } = listed
  const totals = await countLines(folder, listed, filters)
  const newFiles = untracked.length
  // Stands after the spread to override its changedFiles: 3 counted files and 2 untracked ones
  // give 5.
  return { branch, ahead, behind, ...totals, changedFiles: totals.changedFiles + newFiles, newFiles, clean }
}
