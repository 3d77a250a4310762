import { randomUUID } from 'node:crypto'
import { readFile, rename, rm, writeFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { copyIndex, GitError, type GitRun, type GitSetting } from '@loomdesk/engine-core/git'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { git, splitList } from './git.ts'
import { diff, listChanges } from './gitDiff.ts'
import { statusDetailed } from './gitStatus.ts'
import { headSha, treeSha } from './readHead.ts'

/** All that has changed in a folder, exactly as it was checked. */
export interface VerifiedPatch {
  verifiedHeadSha: string
  verifiedTreeSha: string
  /** The changed paths, each once, in the order of their characters. */
  paths: string[]
  changedFiles: number
  changedLines: number
  /** New files are in it, too. */
  patch: string
  patchBytes: number
  untrackedPaths: string[]
}

interface ExpectedPatch {
  /** What the inspection has found, under its names there. */
  expectedHead: string
  expectedTree: string
  paths: readonly string[]
  expectedPatch: string
}

interface CommitRequest extends ExpectedPatch {
  message: string
  /** Keep both: with them, the commit can be completed after a crash. The branch moves once this has settled. */
  onPrepared?(commit: string, recoveryToken: string): void | Promise<void>
}

interface ResumeRequest extends ExpectedPatch {
  commit: string
  recoveryToken: string
}

const settings: readonly GitSetting[] = [['core.splitIndex', 'false']]
const pathList = ['--pathspec-from-file=-', '--pathspec-file-nul']

export async function inspectVerifiedPatch(folder: string): Promise<VerifiedPatch> {
  const readHead = async () => [await headSha(folder), await treeSha(folder)] as const
  const [verifiedHeadSha, verifiedTreeSha] = await readHead()
  const { paths, untrackedPaths } = await listPaths(folder)
  const [patch, changes] = await Promise.all([readPatch(folder, paths), listChanges(folder)])
  const [head, tree] = await readHead()
  if (head !== verifiedHeadSha || tree !== verifiedTreeSha) {
    throw new Error('PR/CI autofix Git snapshot changed during inspection')
  }
  return {
    verifiedHeadSha,
    verifiedTreeSha,
    paths,
    changedFiles: paths.length,
    changedLines: changes.reduce((sum, { added, removed }) => sum + added + removed, 0),
    patch,
    patchBytes: Buffer.byteLength(patch),
    untrackedPaths,
  }
}

/** Commits a patch as it was checked, or nothing at all. */
export async function commitVerifiedPatch(folder: string, request: CommitRequest): Promise<{ hash: string }> {
  const { expectedHead, message, onPrepared } = request
  const recoveryToken = randomUUID()
  return whileLocked(folder, await lockIndex(folder, recoveryToken), async (index) => {
    const tree = await takeIn(folder, index, request)
    const args = ['commit-tree', tree, '-p', expectedHead, '-F', '-']
    const commit = (await git(folder, args, { input: message, asPerson: true })).trim()
    await onPrepared?.(commit, recoveryToken)
    await moveHead(folder, commit, expectedHead)
    return commit
  })
}

/** Completes a commit whose process has died, without making another one. */
export async function resumePreparedCommit(folder: string, request: ResumeRequest): Promise<{ hash: string }> {
  const { commit, expectedHead, paths, recoveryToken } = request
  return whileLocked(folder, await lockIndex(folder, recoveryToken, { isOurs: true }), async (index) => {
    if ((await headSha(folder)) === commit) {
      await git(folder, ['--literal-pathspecs', 'restore', '--staged', `--source=${commit}`, ...pathList], {
        index,
        settings,
        input: (await listKnown(folder, index, commit, paths)).join('\0'),
      })
      return commit
    }
    const tree = await takeIn(folder, index, request)
    if ((await git(folder, ['rev-parse', `${commit}^{tree}`])).trim() !== tree) throw changedError()
    await moveHead(folder, commit, expectedHead)
    return commit
  })
}

/** Takes back the last commit. Its changes stay in the files, and nothing of them is staged. */
export async function undoCommit(
  folder: string,
  { committedHead, previousHead }: { committedHead: string; previousHead: string },
): Promise<void> {
  const indexPath = await findIndex(folder)
  const lockPath = `${indexPath}.lock`
  if (!(await createFile(lockPath, ''))) throw new Error('Cannot undo PR/CI commit while the Git index is in use')
  const index = `${indexPath}.prci-undo-${randomUUID()}`
  try {
    if ((await headSha(folder)) !== committedHead) throw new Error('Cannot undo PR/CI commit because HEAD changed')
    await copyIndex(indexPath, index)
    const staged = (await git(folder, ['write-tree'], { index, settings })).trim()
    if (staged !== (await git(folder, ['rev-parse', `${committedHead}^{tree}`])).trim()) {
      throw new Error('Cannot undo PR/CI commit because the index changed')
    }
    await git(folder, ['read-tree', previousHead], { index, settings })
    await moveHead(folder, previousHead, committedHead)
    await rename(index, indexPath)
  } finally {
    await rm(index, { force: true })
    await rm(lockPath, { force: true })
  }
}

async function listPaths(folder: string): Promise<Pick<VerifiedPatch, 'paths' | 'untrackedPaths'>> {
  const { staged, modified, untracked, added, removed } = await statusDetailed(folder)
  // A renamed file has two names, and the status tells one.
  const renamed = (await listChanges(folder)).flatMap(({ previousPath }) => previousPath ?? [])
  const paths = new Set([...staged, ...modified, ...untracked, ...added, ...removed, ...renamed])
  return { paths: [...paths].toSorted(byCharacter), untrackedPaths: untracked.toSorted(byCharacter) }
}

function byCharacter(a: string, b: string): number {
  return a < b ? -1 : Number(a > b)
}

function readPatch(folder: string, paths: readonly string[]): Promise<string> {
  return paths.length === 0
    ? Promise.resolve('')
    : diff(
        folder,
        paths.map((path) => ({ path })),
      )
}

/** Puts the approved files into a copy of the index, and answers their tree. Whatever else has changed meanwhile is refused. */
async function takeIn(folder: string, index: string, expected: ExpectedPatch): Promise<string> {
  const { expectedHead, expectedTree, paths, expectedPatch } = expected
  if ((await headSha(folder)) !== expectedHead || (await treeSha(folder)) !== expectedTree) {
    throw new Error('HEAD changed after verification, so nothing was committed.')
  }
  const prefix = (await git(folder, ['rev-parse', '--show-prefix'])).trimEnd()
  const approved = new Set(paths.map((path) => prefix + path))
  const staged = splitList(await git(folder, ['diff', '--cached', '--name-only', '--no-renames', '-z'], { index }))
  if (staged.some((path) => !approved.has(path))) {
    throw new Error('There are unrelated staged index changes, so nothing was committed.')
  }
  const input = paths.join('\0')
  const options: GitRun = { index, settings, asPerson: true }
  await git(folder, ['update-index', '--add', '--remove', '--replace', '-z', '--stdin'], { ...options, input })
  if ((await readPatch(folder, paths)) !== expectedPatch) throw changedError()
  // What was written after it was taken in is not approved.
  const later = await git(folder, ['diff', '--name-only', '--no-ext-diff', '-z'], options)
  if (splitList(later).some((path) => approved.has(path))) throw changedError()
  return (await git(folder, ['write-tree'], options)).trim()
}

function changedError(): Error {
  return new Error('The patch changed after verification, so nothing was committed.')
}

/** Leaves out the paths that neither side has, as git refuses these. */
async function listKnown(folder: string, index: string, commit: string, paths: readonly string[]): Promise<string[]> {
  const lists = await Promise.all([
    git(folder, ['ls-files', '-z'], { index }),
    git(folder, ['ls-tree', '-r', '-z', '--name-only', commit]),
  ])
  const known = new Set(lists.flatMap(splitList))
  return paths.filter((path) => known.has(path))
}

/** Fails when the branch is no longer where it was. */
async function moveHead(folder: string, to: string, from: string): Promise<void> {
  await git(folder, ['update-ref', '-m', 'commit: verified patch', 'HEAD', to, from])
}

async function findIndex(folder: string): Promise<string> {
  return resolve(folder, (await git(folder, ['rev-parse', '--git-path', 'index'])).replace(/\r?\n$/, ''))
}

/** Locks the index with the file that git itself takes for that. What stands in it tells whose it is. */
async function lockIndex(folder: string, token: string, { isOurs = false } = {}): Promise<string> {
  const indexPath = await findIndex(folder)
  const marker = `loom-prci:${token}\n`
  if (await createFile(`${indexPath}.lock`, marker)) return indexPath
  if (isOurs && (await readFile(`${indexPath}.lock`, 'utf8')) === marker) return indexPath
  throw new Error(`There is a foreign index lock: ${indexPath}.lock`)
}

async function createFile(path: string, text: string): Promise<boolean> {
  try {
    await writeFile(path, text, { flag: 'wx', flush: true })
    return true
  } catch (error) {
    if (hasErrorCode(error, 'EEXIST')) return false
    throw error
  }
}

/** Lets `work` prepare another index, which takes the place of the old one when it has moved the branch. */
async function whileLocked(
  folder: string,
  indexPath: string,
  work: (index: string) => Promise<string>,
): Promise<{ hash: string }> {
  const index = `${indexPath}.prci-commit-${randomUUID()}`
  try {
    await copyIndex(indexPath, index)
    const hash = await work(index)
    await git(folder, ['update-index', '-q', '--refresh'], { index, settings }).catch((error: unknown) => {
      // Other files are changed as well.
      if (!(error instanceof GitError) || error.exitCode !== 1) throw error
    })
    await rename(index, indexPath)
    return { hash }
  } finally {
    await rm(index, { force: true })
    await rm(`${indexPath}.lock`, { force: true })
  }
}
