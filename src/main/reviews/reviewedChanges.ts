import { localizedError } from '@loomdesk/ipc'
import { gitService } from '../git/index.ts'

/** How far back the tasks of a plan are looked for. */
const COMMITS = 50

/**
 * Describes the uncommitted changes of a folder, else those of the last commits that are named after tasks. Agents that only
 * look cannot ask git themselves.
 */
export async function findReviewedChanges(folder: string, taskTitles: readonly string[]): Promise<string> {
  if (!(await gitService.isRepo(folder))) {
    throw localizedError('DOVEROVODER_SCOPE_REQUIRED', 'review.scopeRequired')
  }
  const uncommitted = await gitService.readFirstChanges(folder)
  if (uncommitted.files.length > 0) return describe('The uncommitted changes in this folder', uncommitted)
  const commits = await gitService.log(folder, COMMITS)
  const tasks = commits.filter(({ message }) => taskTitles.includes(message))
  const first = tasks.at(-1)
  if (!first) throw localizedError('DOVEROVODER_NO_CHANGES', 'review.noChanges')
  const changes = await gitService.readFirstChanges(folder, await gitService.findStateBefore(folder, first.hash))
  const names = tasks.map(({ message }) => `"${message}"`).join(', ')
  return describe(`What has changed with these commits and since: ${names}`, changes)
}

function describe(
  heading: string,
  { files, diff, isBeginning }: Awaited<ReturnType<typeof gitService.readFirstChanges>>,
): string {
  const note = isBeginning ? 'The beginning of the diff. Read the rest in the files.' : 'The diff:'
  return [`${heading}:`, ...files.map(({ path }) => `- ${path}`), '', note, diff].join('\n')
}
