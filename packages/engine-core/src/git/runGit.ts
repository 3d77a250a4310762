import { readFilters } from './foreignSettings.ts'
import { type GitRun, startGit } from './startGit.ts'

/** Commands that neither read nor write the files of a working folder, so that no filter could run. */
const withoutFiles = new Set([
  'branch',
  'cat-file',
  'check-ignore',
  'check-ref-format',
  'commit-tree',
  'config',
  'diff-tree',
  'for-each-ref',
  'log',
  'remote',
  'rev-list',
  'rev-parse',
  'symbolic-ref',
  'update-ref',
])

/**
 * Runs git in a folder, without what the settings of its repository would start, or of one that lies inside: hooks, file
 * monitors and filters. Those that the person has set up for all repositories stay. Add `--no-ext-diff --no-textconv` to show
 * what has changed in files.
 */
export async function runGit(
  cwd: string,
  args: readonly string[],
  options: GitRun = {},
): Promise<{ stdout: string; stderr: string }> {
  const [command = ''] = args
  // Whoever fetches means to reach the server, in the way that the repository names.
  if (options.asPerson || command === 'fetch') return startGit(cwd, args, options)
  const { index, signal, settings = [] } = options
  const filters = options.filters ?? (await readFilters(cwd, { index, signal, readsFiles: !withoutFiles.has(command) }))
  return startGit(cwd, args, { ...options, settings: [...filters, ...settings] })
}
