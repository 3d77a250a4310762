import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { executableCandidates, getUserEnvironment } from '../sandbox/index.ts'
import { addGitSettings, type GitSetting, onlyRealRepositories } from './gitSettings.ts'

const MAX_OUTPUT_BYTES = 50 * 1024 * 1024

export interface GitRun {
  /** Works with a git directory of its own, in which the repository's settings and attributes do not count. */
  repository?: { directory: string; workTree: string; objects: string }
  /** Works with this index file instead of the repository's own. */
  index?: string
  /** How to read its output. "latin1" keeps each byte. */
  encoding?: 'latin1' | 'utf8'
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
  /** Nobody else can read the files that it writes, from their first moment on. Windows has no such modes. */
  writesClosed?: boolean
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

/** Runs git in a folder, with the programs that the settings of its repository name, except for hooks and file monitors. */
export function startGit(cwd: string, args: readonly string[], options: GitRun) {
  const {
    repository,
    index,
    encoding = 'utf8',
    input = '',
    settings = [],
    asPerson = false,
    firstBytes,
    signal,
  } = options
  const own: GitSetting[] = [onlyRealRepositories, ['core.fsmonitor', 'false']]
  if (!asPerson) own.push(['core.hooksPath', '/dev/null'])
  const env: NodeJS.ProcessEnv = {
    ...addGitSettings(getUserEnvironment(), [...own, ...settings]),
    LC_ALL: 'C',
    GIT_OPTIONAL_LOCKS: '0',
    // Nobody would see a prompt for a password, and git would wait for ever.
    GIT_TERMINAL_PROMPT: '0',
    ...(repository && {
      GIT_DIR: repository.directory,
      GIT_WORK_TREE: repository.workTree,
      GIT_OBJECT_DIRECTORY: repository.objects,
    }),
    ...(index !== undefined && { GIT_INDEX_FILE: index }),
  }
  // By its path, since Windows would look in the current folder first.
  const program = executableCandidates('git', process.platform, env).find((path) => existsSync(path)) ?? 'git'
  return new Promise<{ stdout: string; stderr: string }>((resolve, reject) => {
    const limits = { encoding, signal, maxBuffer: firstBytes ?? options.maxBytes ?? MAX_OUTPUT_BYTES }
    const command = [program, '-C', cwd, ...args]
    // The mask of this process would hold for all that it writes meanwhile.
    const isMasked = options.writesClosed && process.platform !== 'win32'
    const [file = '', ...rest] = isMasked ? ['/bin/sh', '-c', 'umask 077; exec "$@"', 'sh', ...command] : command
    const child = execFile(file, rest, { env, ...limits, windowsHide: true }, (error, stdout, stderr) => {
      const isEnough = firstBytes !== undefined && error?.code === 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER'
      if (!error || isEnough) {
        resolve({ stdout, stderr: stderr.trim() })
        return
      }
      const exitCode = typeof error.code === 'number' ? error.code : undefined
      // That there is nothing to commit is no error to git, and stands in its output.
      const message = stderr.trim() || stdout.trim() || error.message
      reject(signal?.aborted ? signal.reason : new GitError(message, exitCode, error))
    })
    // A git that ends before it has read everything breaks the pipe. Its exit code says more.
    child.stdin?.on('error', () => {})
    child.stdin?.end(input)
  })
}
