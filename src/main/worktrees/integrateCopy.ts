import { readFile } from 'node:fs/promises'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { GitError, type GitSetting, runGit, snapshotSettings } from '@loomdesk/engine-core/git'
import { withTemporaryFolder } from '@loomdesk/engine-shared/storage'
import { localizedText } from '@loomdesk/ipc'
import { gitService, splitList } from '../git/index.ts'
import { findOverwritten } from './findOverwritten.ts'
import { readBranch, unlessRefused } from './findPlace.ts'
import { SNAPSHOT_MESSAGE } from './findWork.ts'
import { captureCheckout, commitSnapshot, type Snapshot } from './takeSnapshot.ts'
import { listCopyNotes, readCopyNote, writeCopyNote } from './copyNotes.ts'
import { hasRoom } from './hasRoom.ts'
import { listMadeRepositories } from './madeRepositories.ts'
import { listConflicts } from './worktreeManager.ts'

/** A worktree with a branch of its own, in which one task is done. */
export interface TaskCopy {
  worktreePath: string
  branch: string
}

export type Integration =
  /** Without a commit, the changes stand in the files beside those that the person has not committed. */
  | { status: 'integrated'; commit?: string }
  /** The person's files are as they were. Where both sides have changed the same, the copy holds both. */
  | { status: 'conflict'; reason: string }
  /** The person is in the middle of something that a commit would disturb. */
  | { status: 'waiting'; reason: string }

interface Request {
  /** Where the person works. */
  checkout: string
  copy: TaskCopy
  /** The copies of tasks that are being done meanwhile. */
  others: readonly TaskCopy[]
  title: string
  /** Who makes the commit. */
  author: readonly GitSetting[]
}

/** Editors ask git for its status all the time, and git waits for no lock. */
const PATIENCE_MS = 10_000
const PAUSE_MS = 200

/**
 * Brings what has changed in a copy to the branch that the person has checked out, as one commit. What they have staged, not
 * committed or told git to ignore stays as it is.
 */
export async function integrateCopy(request: Request): Promise<Integration> {
  const { copy } = request
  const [unsolved, inside, made] = await Promise.all([
    listUnsolved(copy),
    listChangedSubmodules(copy.worktreePath),
    readCopyNote(copy.worktreePath, copy.branch, 'base').then((base) => listMadeRepositories(copy.worktreePath, base)),
  ])
  if (unsolved.length > 0) return { status: 'conflict', reason: describeConflict(unsolved) }
  if (inside.length > 0) {
    const reason = `You have changes within submodules, which would be lost. Commit them there: ${inside.join(', ')}`
    return { status: 'conflict', reason }
  }
  if (made.length > 0) {
    const reason = `Git takes no files from these folders, because they are repositories of their own: ${made.join(', ')}. If you have made one, delete its folder .git, and run "git rm --cached" on it if git follows it. If it is the user's, it cannot be changed from this copy: put nothing there, and say so.`
    return { status: 'conflict', reason }
  }
  const patience = AbortSignal.timeout(PATIENCE_MS)
  for (;;) {
    const reason = await findHindrance(request.checkout)
    if (reason !== undefined) return { status: 'waiting', reason }
    try {
      return await integrate(request)
    } catch (error) {
      // The person may have saved or committed something meanwhile, which the next attempt takes into account.
      if (!(error instanceof GitError) || error.exitCode === undefined || patience.aborted) throw error
    }
    await sleep(PAUSE_MS)
  }
}

async function integrate(request: Request): Promise<Integration> {
  const { checkout, copy, title, author } = request
  const [own, done, taken] = await Promise.all([
    captureCheckout(checkout),
    captureCheckout(copy.worktreePath),
    findTaken(checkout, copy),
  ])
  if (taken?.tree === done.tree) return { status: 'integrated', commit: taken.commit }
  const start = taken
    ? await commitTree(checkout, taken.tree, taken.commit)
    : await findBase(checkout, copy, own.head, done.head)
  const { isClean, tree, files } = await merge(checkout, start, own.tree, done.tree)
  const changes = isClean ? await listChanged(checkout, own.tree, tree) : []
  const contested = await listContested(request, isClean ? changes.map(({ path }) => path) : files)
  if (contested.length > 0) return { status: 'waiting', reason: describeContest(contested) }
  if (!isClean) return handBack(checkout, copy, { own, done, tree, files })

  const [inTheWay, uncommitted] = await Promise.all([
    findOverwritten(checkout, { source: tree, tree, current: own.tree }),
    listUncommitted(checkout, own),
  ])
  if (changes.length === 0) return { status: 'integrated' }
  if (inTheWay.length > 0) {
    const reason = `The user has files that git ignores where you have made some: ${inTheWay.join(', ')}. Leave them out, or give yours other names.`
    return { status: 'conflict', reason }
  }
  if (!(await hasRoom(checkout, own.tree, tree))) {
    return { status: 'waiting', reason: localizedText('The disk is full.', 'common.diskFull') }
  }
  if (touches(changes, uncommitted)) {
    await changeFiles(checkout, own.tree, tree)
    return { status: 'integrated' }
  }
  const whole = uncommitted.length === 0 ? tree : await addChanges(checkout, own.head, changes)
  const commit = await makeCommit(checkout, { head: own.head, tree: whole, title, author })
  // After a crash, this tells that the commit has been taken in.
  await writeCopyNote(checkout, copy.branch, 'taken', `${commit} ${done.tree}`)
  const guards = ['--ff-only', '--no-autostash', '--no-overwrite-ignore', '--no-squash', '--no-verify-signatures']
  await runGit(checkout, ['merge', '--quiet', '--no-stat', ...guards, commit], { settings: snapshotSettings })
  return { status: 'integrated', commit }
}

/** The commit from which the copy began. */
async function findBase(checkout: string, { branch }: TaskCopy, own: string, done: string): Promise<string> {
  const base = await readCopyNote(checkout, branch, 'base')
  if (base !== undefined) return base
  // The notes go with the branch, which an agent may have renamed. The snapshot is still there, if one was needed.
  const snapshots = ['rev-list', '--max-count=1', `--grep=^${SNAPSHOT_MESSAGE}$`, done, '--not', own]
  const snapshot = (await runGit(checkout, snapshots)).stdout.trim()
  return snapshot || (await runGit(checkout, ['merge-base', own, done])).stdout.trim()
}

/** What keeps a commit from being made now, for people. */
async function findHindrance(checkout: string): Promise<string | undefined> {
  const [isMerging, conflicts, branch] = await Promise.all([
    gitService.isMerging(checkout),
    listConflicts(checkout),
    readBranch(checkout),
  ])
  if (isMerging || conflicts.length > 0) {
    const message = `A merge is already under way at ${checkout}. Finish or abort it before integrating.`
    return localizedText(message, 'worktree.merging', { path: checkout })
  }
  if (branch !== undefined) return undefined
  const message = `Worktree at ${checkout} is not on a branch (detached HEAD).`
  return localizedText(message, 'worktree.detached', { path: checkout })
}

/** The state of the copy that an earlier integration has already brought to the person's branch, as after a crash. */
async function findTaken(
  checkout: string,
  { branch }: TaskCopy,
): Promise<{ commit: string; tree: string } | undefined> {
  const [commit = '', tree = ''] = (await readCopyNote(checkout, branch, 'taken'))?.split(' ') ?? []
  if (commit === '') return undefined
  const isThere = await unlessRefused(runGit(checkout, ['merge-base', '--is-ancestor', commit, 'HEAD']))
  return isThere && { commit, tree }
}

interface Merge {
  isClean: boolean
  /** With a conflict, its files hold both sides. */
  tree: string
  /** The files in conflict. */
  files: string[]
}

/** Merges two states of all files, without touching any. */
async function merge(checkout: string, start: string, own: string, done: string): Promise<Merge> {
  const sides = await Promise.all([own, done].map((tree) => commitTree(checkout, tree, start)))
  const args = ['merge-tree', '--write-tree', '--stdin', '--name-only', '--no-messages']
  const { stdout } = await runGit(checkout, args, { input: `${sides.join(' ')}\n`, settings: snapshotSettings })
  const [isClean, tree = '', ...files] = stdout.split('\0')
  return { isClean: isClean === '1', tree, files: files.filter((path) => path.trim() !== '') }
}

async function commitTree(checkout: string, tree: string, parent: string): Promise<string> {
  const args = ['commit-tree', tree, '-p', parent, '-m', 'loomdesk: merge']
  return (await runGit(checkout, args, { settings: snapshotSettings })).stdout.trim()
}

interface Change {
  path: string
  /** The mode as in the index. For a deleted file, mode and object are zeros. */
  mode: string
  object: string
}

async function listChanged(checkout: string, from: string, to: string): Promise<Change[]> {
  const { stdout } = await runGit(checkout, ['diff-tree', '-r', '-z', '--raw', '--no-renames', '--no-abbrev', from, to])
  const fields = splitList(stdout)
  return fields.flatMap((field, index) => {
    if (index % 2 === 1) return []
    const [, mode = '', , object = ''] = field.split(' ')
    return [{ path: fields[index + 1] ?? '', mode, object }]
  })
}

/** What the person has changed since their last commit, or staged. */
async function listUncommitted(checkout: string, { head, tree }: Snapshot): Promise<string[]> {
  const options = ['--name-only', '--no-renames', '-z']
  const lists = await Promise.all([
    runGit(checkout, ['diff-tree', '-r', ...options, head, tree]),
    runGit(checkout, ['diff-index', '--cached', ...options, head]),
  ])
  return lists.flatMap(({ stdout }) => splitList(stdout))
}

/**
 * Whether any of the changes concerns one of the paths, also where one side has a folder in place of the other's file.
 */
function touches(changes: readonly Change[], paths: readonly string[]): boolean {
  const taken = new Set(paths)
  const folders = new Set(paths.flatMap(listFolders))
  return changes.some(({ path }) => [path, ...listFolders(path)].some((one) => taken.has(one)) || folders.has(path))
}

function listFolders(path: string): string[] {
  const parts = path.split('/')
  return parts.slice(1).map((_, index) => parts.slice(0, index + 1).join('/'))
}

/** Changes files without staging anything. Git checks all of them before it writes the first. */
function changeFiles(checkout: string, from: string, to: string): Promise<void> {
  return withTemporaryFolder(async (folder) => {
    // Files need not be UTF-8, so the patch does not pass through here.
    const patch = join(folder, 'patch')
    const options = ['--binary', '--full-index', '--no-renames', '--no-ext-diff', '--no-textconv']
    await runGit(checkout, ['diff-tree', '-r', '-p', ...options, `--output=${patch}`, from, to])
    const settings: GitSetting[] = [
      ['apply.whitespace', 'nowarn'],
      ['apply.ignoreWhitespace', 'no'],
    ]
    await runGit(checkout, ['apply', patch], { settings })
  })
}

/** Answers the files of a commit with these changes alone. */
function addChanges(checkout: string, head: string, changes: readonly Change[]): Promise<string> {
  return withTemporaryFolder(async (folder) => {
    const index = join(folder, 'index')
    await runGit(checkout, ['read-tree', head], { index, settings: snapshotSettings })
    // A file that is gone makes room for a folder of its name.
    const inOrder = changes.toSorted((a, b) => Number(isGone(b)) - Number(isGone(a)))
    const input = inOrder.map(({ path, mode, object }) => `${mode} ${object}\t${path}\0`).join('')
    await runGit(checkout, ['update-index', '-z', '--index-info'], { index, input, settings: snapshotSettings })
    return (await runGit(checkout, ['write-tree'], { index, settings: snapshotSettings })).stdout.trim()
  })
}

interface CommitRequest {
  head: string
  tree: string
  title: string
  author: readonly GitSetting[]
}

/** Makes a commit that no branch has yet. */
function makeCommit(checkout: string, { head, tree, title, author }: CommitRequest): Promise<string> {
  const args = ['commit-tree', tree, '-p', head, '-F', '-']
  const commit = async (settings: readonly GitSetting[]) =>
    (await runGit(checkout, args, { input: title.replaceAll(/\s+/g, ' ').trim(), settings })).stdout.trim()
  return commit(author).catch((error: unknown) => {
    if (error instanceof GitError && error.message.includes('Please tell me who you are')) {
      return commit(snapshotSettings)
    }
    throw error
  })
}

const isGone = ({ object }: Change) => /^0+$/.test(object)

/**
 * Brings the copy to where the person is now, with both sides in the files in conflict. Its base is noted last: with the new
 * one and the old files, a copy would undo what the person has done.
 */
async function handBack(
  checkout: string,
  copy: TaskCopy,
  { own, done, tree, files }: { own: Snapshot; done: Snapshot; tree: string; files: readonly string[] },
): Promise<Integration> {
  const run = (...args: string[]) => runGit(copy.worktreePath, args, { settings: snapshotSettings })
  const [base, kept] = [await commitSnapshot(checkout, own), await commitSnapshot(checkout, done)]
  await writeCopyNote(checkout, copy.branch, 'conflicts', JSON.stringify(files))
  // Its agent may have checked out a branch of the person's, which must not move.
  await run('symbolic-ref', 'HEAD', `refs/heads/${copy.branch}`)
  await run('read-tree', done.tree)
  await unlessRefused(run('update-index', '-q', '--refresh'))
  await run('read-tree', '--reset', '-u', tree)
  await run('reset', '--quiet', base)
  await writeCopyNote(checkout, copy.branch, 'base', base)
  await writeCopyNote(checkout, copy.branch, 'taken', '')
  return { status: 'conflict', reason: `${describeConflict(files)} Your files as they were are in the commit ${kept}.` }
}

/**
 * The files among these on which another agent solves a conflict: it would never come to an end if they changed again and
 * again. Whoever has solved one waits for nobody, or two could wait for each other.
 */
async function listContested({ checkout, copy, others }: Request, paths: readonly string[]): Promise<string[]> {
  if (others.length === 0) return []
  const conflicts = await listCopyNotes(checkout, 'conflicts')
  if (conflicts.has(copy.branch)) return []
  const contested = new Set(others.flatMap(({ branch }) => JSON.parse(conflicts.get(branch) ?? '[]') as string[]))
  return paths.filter((path) => contested.has(path))
}

function describeContest(files: readonly string[]): string {
  const names = files.join(', ')
  return localizedText(`Another task is just changing the same files: ${names}.`, 'worktree.contested', {
    files: names,
  })
}

function describeConflict(files: readonly string[]): string {
  return `The user's branch has changed in the same places: ${files.join(', ')}. Your copy is up to date with it now, and these files hold both versions between conflict markers, the user's first. Make one of them that keeps what both wanted. A file without markers is no text, or one side has deleted it: decide what stays.`
}

/** The files of a copy that still hold both sides of a conflict. */
async function listUnsolved(copy: TaskCopy): Promise<string[]> {
  const { worktreePath, branch } = copy
  const [note = '[]', unmerged] = await Promise.all([
    readCopyNote(worktreePath, branch, 'conflicts'),
    listConflicts(worktreePath),
  ])
  const known = JSON.parse(note) as string[]
  const texts = await Promise.all(known.map((path) => readFile(join(worktreePath, path), 'latin1').catch(() => '')))
  const marked = known.filter((_, index) => /^<{7} [^]*^>{7} /m.test(texts[index] ?? ''))
  return [...new Set([...marked, ...unmerged])]
}

/** A repository keeps no more of its submodules than the number of their commit. */
async function listChangedSubmodules(copy: string): Promise<string[]> {
  if (!existsSync(join(copy, '.gitmodules'))) return []
  const { stdout } = await runGit(copy, ['status', '--porcelain=v2', '-z', '--no-renames', '--ignore-submodules=none'])
  return splitList(stdout).flatMap((entry) => /^1 .. S(?:.M.|..U) (?:\S+ ){5}([^]+)$/.exec(entry)?.[1] ?? [])
}
