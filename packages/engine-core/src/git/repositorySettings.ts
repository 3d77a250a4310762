import { existsSync, lstatSync, readFileSync, statSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { resolveRealPath } from '../access/index.ts'
import { GitError } from './startGit.ts'

// Looking at some files takes a hundredth of the time of asking git. Whatever is odd there counts as yes, and git is asked.

/** Whether a folder may belong to a repository. */
export function mayHaveRepository(cwd: string): boolean {
  return isAnyAbove(cwd, (folder) =>
    ['.git', 'HEAD'].some((name) => lstatSync(join(folder, name), { throwIfNoEntry: false }) !== undefined),
  )
}

/** What git reads of a repository before it does anything. */
const READ_FIRST = ['HEAD', 'commondir', 'config', 'config.worktree', 'index', 'info/exclude', 'packed-refs', 'shallow']

/** What git reads of each folder whose files it looks at. */
const READ_OF_FOLDERS = ['.gitattributes', '.gitignore']

/**
 * Fails where git would wait for ever: an unpacked folder can hold pipes in the place of files. Those in folders below `cwd`,
 * and of branches that nobody is on, are not looked for.
 */
export function refusePipes(cwd: string): void {
  const rules: string[] = []
  isAnyAbove(cwd, (folder) => {
    rules.push(...READ_OF_FOLDERS.map((name) => join(folder, name)))
    const repository = [join(folder, '.git'), folder].find((path) =>
      ['HEAD', 'objects'].every((name) => existsSync(join(path, name))),
    )
    if (repository === undefined) return false
    refusePipe([...READ_FIRST.map((name) => join(repository, name)), ...rules])
    const [, branch] = /^ref: (.+)/.exec(readText(join(repository, 'HEAD'))) ?? []
    if (branch !== undefined) refusePipe([join(repository, branch)])
    return true
  })
}

function refusePipe(paths: readonly string[]): void {
  const pipe = paths.find((path) => statSync(path, { throwIfNoEntry: false })?.isFIFO())
  if (pipe !== undefined) throw new GitError(`fatal: not a git repository: ${pipe} is no file`, 128, undefined)
}

/**
 * Whether the repository around a folder may have settings of its own with such a name. Git passes over broken repositories,
 * and old versions take any folder with the right files for one, so those further up count as well.
 */
export function mayHaveSettings(cwd: string, name: RegExp): boolean {
  return isAnyAbove(cwd, (folder) => {
    const repositories = [folder, join(folder, '.git')].flatMap(findRepositories)
    const settings = repositories.flatMap((path) => [join(path, 'config'), join(path, 'config.worktree')])
    return settings.map(readText).some((text) => name.test(text) || /include/i.test(text))
  })
}

/** Whether the index of the repository around a folder, or the given one, may name repositories that lie inside. */
export function mayHoldRepositories(cwd: string, index?: string): boolean {
  if (index !== undefined) return namesRepositories(index)
  return isAnyAbove(cwd, (folder) =>
    [folder, join(folder, '.git')].flatMap(findRepositories).some((path) => namesRepositories(join(path, 'index'))),
  )
}

/** Where a repository that lies inside of another one has its index. */
export function findIndex(folder: string): string {
  return join(findRepositories(join(folder, '.git'))[0] ?? folder, 'index')
}

/** Whether it is true of a folder, or of one that it lies in. */
function isAnyAbove(cwd: string, isTrue: (folder: string) => boolean): boolean {
  // The person has named another repository.
  if (process.env.GIT_DIR !== undefined || process.env.GIT_COMMON_DIR !== undefined) return true
  try {
    for (let folder = resolveRealPath(cwd); ; folder = dirname(folder)) {
      if (isTrue(folder)) return true
      if (dirname(folder) === folder) return false
    }
  } catch (error) {
    if (error instanceof GitError) throw error
    return true
  }
}

/** In a worktree or a submodule, ".git" is a file with the place of the repository, which may share another's settings. */
function findRepositories(git: string): string[] {
  const [, place] = /^gitdir: ([^]*)/.exec(readText(git)) ?? []
  const repository = place === undefined ? git : resolve(dirname(git), place)
  const shared = readText(join(repository, 'commondir'))
  return shared === '' ? [repository] : [repository, resolve(repository, shared)]
}

/** Empty where there is no such file. Git cuts off the ends of lines, but no spaces. */
function readText(path: string): string {
  const entry = statSync(path, { throwIfNoEntry: false })
  if (!entry || entry.isDirectory()) return ''
  // Reading a pipe would never end.
  if (!entry.isFile()) throw new Error(`Path is not a file: ${path}`)
  return readFileSync(path, 'utf8').replace(/[\r\n]+$/, '')
}

/** Where the third byte of a file's mode stands in an index: 26 bytes into its entry, behind a header of 12. */
const MODE_AT = (12 + 26) % 8

/** Looks for the mode 160000 anywhere in an index, and for the sign that a part of it lies in another file. */
function namesRepositories(index: string): boolean {
  if (!statSync(index, { throwIfNoEntry: false })?.isFile()) return false
  const content = readFileSync(index)
  // Up to version 3, each entry begins at a multiple of 8, counted from the header. The numbers of files look like modes, too.
  const isAligned = content.length > 8 && content.readUInt32BE(4) < 4
  for (let at = content.indexOf(0xe0); at !== -1; at = content.indexOf(0xe0, at + 1)) {
    if (isAligned && at % 8 !== MODE_AT) continue
    if (content[at + 1] === 0 && content[at - 1] === 0 && content[at - 2] === 0) return true
  }
  return content.includes('link\0\0')
}
