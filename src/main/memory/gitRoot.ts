import { readFileSync, realpathSync, statSync } from 'node:fs'
import { basename, dirname, join, resolve, sep } from 'node:path'
import { isPathInside } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'

/** The largest file that is read, which is far more than git writes. */
const MAX_BYTES = 1024 * 1024

/**
 * The folder that stands for a repository, seen from any folder in it. A `.git` file can name the repository of any other
 * project, so it is believed only where that one knows the folder.
 */
export function findCanonicalGitRoot(start: string): string | undefined {
  const folder = findCheckout(start)
  const gitDir = folder === undefined ? undefined : readGitFile(folder)
  if (folder === undefined || gitDir === undefined) return folder
  if (!isWorktree(folder, gitDir)) return (liesIn(folder, gitDir) && findMainFolder(gitDir)) || folder
  const repository = dirname(dirname(gitDir))
  return findMainFolder(repository) ?? repository
}

/** The folder that once stood for all submodules of a repository. Nothing for what is no submodule. */
export function findFormerGitRoot(start: string): string | undefined {
  const folder = findCheckout(start)
  const gitDir = folder === undefined ? undefined : readGitFile(folder)
  if (folder === undefined || !gitDir?.includes(`${sep}.git${sep}modules${sep}`)) return undefined
  return isSame(folder, readWorktreeSetting(gitDir)) ? dirname(gitDir) : undefined
}

/** The nearest folder with a `.git`. */
function findCheckout(start: string): string | undefined {
  for (let folder = resolve(start); ; folder = dirname(folder)) {
    if (lookAt(join(folder, '.git'), statSync)) return folder
    if (dirname(folder) === folder) return undefined
  }
}

/** Whether git keeps the folder as a worktree of the repository that it names. */
function isWorktree(folder: string, gitDir: string): boolean {
  const listed = readIfThere(join(gitDir, 'gitdir')).trim()
  return (
    basename(dirname(gitDir)) === 'worktrees' && listed !== '' && isSame(resolve(gitDir, listed), join(folder, '.git'))
  )
}

/** The checkout of a repository. A bare one stands for itself, since several can lie in one folder. */
function findMainFolder(repository: string): string | undefined {
  if (readSetting(repository, 'bare') === 'true') return repository
  const folders = [readWorktreeSetting(repository), dirname(repository)]
  return folders.find((folder) => isSame(readGitFile(folder) ?? join(folder, '.git'), repository))
}

/** The git directory that a `.git` file names. */
function readGitFile(folder: string): string | undefined {
  const target = /^gitdir:(.+)$/m.exec(readIfThere(join(folder, '.git')))?.[1]?.trim()
  return target === undefined ? undefined : resolve(folder, target)
}

/** Finds the checkout of a repository that lies in that of another one. */
function readWorktreeSetting(repository: string): string {
  return resolve(repository, readSetting(repository, 'worktree') ?? '.')
}

function readSetting(repository: string, name: 'bare' | 'worktree'): string | undefined {
  const setting = new RegExp(`^[ \\t]*${name}[ \\t]*=(.*)$`, 'm')
  // Git keeps it in the second file once worktrees have settings of their own.
  const texts = ['config', 'config.worktree'].map((file) => readIfThere(join(repository, file)))
  return texts
    .flatMap((text) => setting.exec(text)?.[1] ?? [])
    .at(-1)
    ?.trim()
    .replaceAll('"', '')
}

/** Whether a path lies in a folder, and no link leads out of it. */
function liesIn(folder: string, path: string): boolean {
  const [root, realPath] = [folder, path].map((one) => resolveIfThere(one))
  return root !== undefined && realPath !== undefined && isPathInside(root, realPath)
}

function isSame(path: string, other: string): boolean {
  const realPath = resolveIfThere(path)
  return realPath !== undefined && realPath === resolveIfThere(other)
}

const resolveIfThere = (path: string) => lookAt(path, (one) => realpathSync.native(one))

/** Reads a small file. Empty for anything else, as a pipe would hold up the whole application. */
function readIfThere(path: string): string {
  const entry = lookAt(path, statSync)
  if (!entry?.isFile() || entry.size > MAX_BYTES) return ''
  return lookAt(path, (file) => readFileSync(file, 'utf8')) ?? ''
}

/**
 * Looks at a path. Answers nothing where nothing is, or where this person may not look. What a `.git` file names may be
 * no path at all.
 */
function lookAt<Result>(path: string, look: (path: string) => Result): Result | undefined {
  const codes = ['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM', 'ELOOP', 'ENAMETOOLONG', 'ERR_INVALID_ARG_VALUE']
  try {
    return look(path)
  } catch (error) {
    if (!hasErrorCode(error, ...codes)) throw error
    return undefined
  }
}
