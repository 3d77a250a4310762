import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { executableCandidates, getUserEnvironment } from '../sandbox/index.ts'
import { addGitSettings, type GitSetting, onlyRealRepositories } from './gitSettings.ts'
import { mayHaveFilters } from './repositorySettings.ts'

const MAX_OUTPUT_BYTES = 50 * 1024 * 1024

/** Commands that neither read nor write the files of a working folder, so that no filter could run. */
const withoutFilters = new Set([
  'branch',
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
  'write-tree',
])

export interface GitRun {
  /** Works with this index file instead of the repository's own. */
  index?: string
  /** For its standard input. */
  input?: string
  /** Count more than those of the repository. */
  settings?: readonly GitSetting[]
  /** For what a person does with the repository, such as a commit: its hooks and filters run as they do in a terminal. */
  asPerson?: boolean
  /** What `readFilters` has just answered, for who runs git several times in a row. */
  filters?: readonly GitSetting[]
  /** Fails with a longer output. 50 MB unless given. */
  maxBytes?: number
  /** Answers no more than so much, and ends git there. */
  firstBytes?: number
  signal?: AbortSignal
}

/** Its message is what git says, in English. */
export class GitError extends Error {
  override name = 'GitError'
  /** Nothing when git did not run or was ended. */
  readonly exitCode: number | undefined

  constructor(message: string, exitCode: number | undefined, cause: unknown) {
    super(message, { cause })
    this.exitCode = exitCode
  }
}

/**
 * Runs git in a folder, without what the settings of its repository would start: hooks, file monitors and filters. Those that
 * the person has set up for all repositories stay. Add `--no-ext-diff --no-textconv` to show what has changed in files.
 */
export async function runGit(
  cwd: string,
  args: readonly string[],
  options: GitRun = {},
): Promise<{ stdout: string; stderr: string }> {
  const readsNoFiles = withoutFilters.has(args[0] ?? '') || args.includes('--index-info')
  if (options.asPerson || readsNoFiles) return execute(cwd, args, options)
  const filters = options.filters ?? (await readFilters(cwd, options.signal))
  return execute(cwd, args, { ...options, settings: [...filters, ...(options.settings ?? [])] })
}

function execute(cwd: string, args: readonly string[], options: GitRun) {
  const { index, input = '', settings = [], asPerson = false, firstBytes, signal } = options
  const own: GitSetting[] = [onlyRealRepositories, ['core.fsmonitor', 'false']]
  if (!asPerson) own.push(['core.hooksPath', '/dev/null'])
  const env: NodeJS.ProcessEnv = {
    ...addGitSettings(getUserEnvironment(), [...own, ...settings]),
    LC_ALL: 'C',
    GIT_OPTIONAL_LOCKS: '0',
    // Nobody would see the question for a password.
    GIT_TERMINAL_PROMPT: '0',
    ...(index !== undefined && { GIT_INDEX_FILE: index }),
  }
  // By its path, since Windows would look in the current folder first.
  const program = executableCandidates('git', process.platform, env).find((path) => existsSync(path)) ?? 'git'
  return new Promise<{ stdout: string; stderr: string }>((resolve, reject) => {
    const limits = { signal, maxBuffer: firstBytes ?? options.maxBytes ?? MAX_OUTPUT_BYTES }
    const child = execFile(
      program,
      ['-C', cwd, ...args],
      { env, ...limits, windowsHide: true },
      (error, stdout, stderr) => {
        const isEnough = firstBytes !== undefined && error?.code === 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER'
        if (!error || isEnough) {
          resolve({ stdout, stderr: stderr.trim() })
          return
        }
        const exitCode = typeof error.code === 'number' ? error.code : undefined
        // That there is nothing to commit is no error to git, and stands in its output.
        const message = stderr.trim() || stdout.trim() || error.message
        reject(signal?.aborted ? signal.reason : new GitError(message, exitCode, error))
      },
    )
    // A git that ends before it has read everything breaks the pipe. Its exit code says more.
    child.stdin?.on('error', () => {})
    child.stdin?.end(input)
  })
}

/** Answers the settings that put the person's own filters, or none, in the place of those that the repository brings. */
export async function readFilters(cwd: string, signal?: AbortSignal): Promise<GitSetting[]> {
  return (await readForeignFilters(cwd, signal)).map(({ name, own }) => [
    name,
    own ?? (name.endsWith('.required') ? 'false' : ''),
  ])
}

/**
 * Whether files of a repository come out right only through programs that its settings name, as those that it keeps encrypted
 * do. Nothing but the person's own git may write them.
 */
export async function needsForeignFilters(cwd: string): Promise<boolean> {
  const filters = await readForeignFilters(cwd)
  return filters.some(({ name, value, own }) => /\.(smudge|process)$/.test(name) && value !== 'cat' && value !== own)
}

interface ForeignFilter {
  name: string
  value: string
  /** What the person has in its place for all repositories. */
  own: string | undefined
}

/** Git LFS is known, and does what it says. */
const LFS_FILTER = /^git-lfs (?:clean|smudge|filter-process)(?: --skip)?(?: -- %f)?$/

async function readForeignFilters(cwd: string, signal?: AbortSignal): Promise<ForeignFilter[]> {
  if (!mayHaveFilters(cwd)) return []
  const pattern = String.raw`^filter\..*\.(clean|smudge|process|required)$`
  const list = ['config', '--null', '--show-scope', '--get-regexp', pattern]
  const { stdout } = await execute(cwd, list, { signal }).catch((error: unknown) => {
    // There are none.
    if (error instanceof GitError && error.exitCode === 1) return { stdout: '' }
    throw error
  })
  const fields = stdout.split('\0')
  const own = new Map<string, string>()
  const foreign = new Map<string, string>()
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const [name = '', ...value] = (fields[at + 1] ?? '').split('\n')
    const isForeign = fields[at] === 'local' || fields[at] === 'worktree'
    ;(isForeign ? foreign : own).set(name, value.join('\n'))
  }
  const drivers = Map.groupBy(foreign, ([name]) => name.slice(0, name.lastIndexOf('.')))
  return [...drivers.values()]
    .filter((settings) => !settings.every(([name, value]) => name.endsWith('.required') || LFS_FILTER.test(value)))
    .flatMap((settings) => settings.map(([name, value]) => ({ name, value, own: own.get(name) })))
}
