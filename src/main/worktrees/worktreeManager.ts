import { lstatSync } from 'node:fs'
import { readdir, rm, rmdir } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { resolveRealPath } from '@loomdesk/engine-core/access'
import { GitError, type GitSetting, needsForeignFilters, runGit } from '@loomdesk/engine-core/git'
import { formatError, isPathInside } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import type { IntegrationResult, Worktree } from '@loomdesk/ipc/areas/worktree'
import { gitService, splitList } from '../git/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { addSubmodules } from './addSubmodules.ts'
import { findOverwritten } from './findOverwritten.ts'
import { emptyWithoutRepository, readBranch, refuseWithoutGit, unlessRefused } from './findPlace.ts'
import { countOwnCommits, findIgnored, listChanges } from './findWork.ts'
import { hasRoom } from './hasRoom.ts'
import { refuseMadeRepositories } from './madeRepositories.ts'
import { exists } from './moveFolder.ts'
import { isSameFolder, readRegistrations, type Registration } from './registrations.ts'
import type { WorktreeFolders } from './worktreeFolders.ts'

export interface CreateRequest {
  /** Any folder of the repository. */
  projectPath: string
  newBranch: string
  /** Below the folder for worktrees of the project. Without it, the worktree is called like its branch. */
  folderName?: string
  /** Where the new branch begins. Without it, at what the project has checked out. */
  baseBranch?: string | undefined
  /** Takes up a worktree of the branch, or the branch alone where its folder is lost. */
  reuseExisting?: boolean
  /** The remote that may have the branch already. A worktree that is taken up gets what is new there. */
  fetchRemote?: string | undefined
}

export interface CreatedWorktree {
  path: string
  branch: string
}

interface RemoveOptions {
  /** Also removes work that is nowhere else. */
  force?: boolean
  /** Also removes files that git ignores. */
  withIgnored?: boolean | undefined
  projectPath?: string | undefined
  /** Ends what still runs there. It is called once nothing else speaks against the removal. */
  close?(): Promise<void>
}

interface Needs extends Pick<ServiceBase, 'config'> {
  folders: WorktreeFolders
}

/** How many of the files that would be lost a sentence names. */
const NAMED_FILES = 20

/** Branches that nobody has named. */
const OWN_BRANCHES = 'loom/'

/** Makes, removes and merges git worktrees. It keeps no state: git and the disk tell what there is. */
export class WorktreeManager {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async listWorktrees(projectPath: string): Promise<Worktree[]> {
    const checkout = await findCheckout(projectPath)
    const registrations = await readRegistrations(checkout)
    return registrations.map(({ path, branch, commit, isBare, isDetached, isLocked }) => ({
      path,
      branch,
      commitHash: commit,
      isCurrent: isSameFolder(path, checkout),
      isBare,
      isDetached,
      isLocked,
    }))
  }

  async createWorktree(request: CreateRequest): Promise<CreatedWorktree> {
    const checkout = await findCheckout(request.projectPath)
    const created = await this.#create(checkout, request)
    await addSubmodules(checkout, created.path)
    return created
  }

  async #create(checkout: string, request: CreateRequest): Promise<CreatedWorktree> {
    const { projectPath, newBranch: branch, folderName = toFolderName(branch), reuseExisting = false } = request
    await requireBranchName(checkout, branch)
    if (await needsForeignFilters(checkout)) {
      const message = 'Files of this repository pass through programs that its settings name, so they cannot be copied.'
      throw localizedError(message, 'worktree.filters')
    }
    const newPath = await findFreeFolder(checkout, join(this.#needs.folders.worktreesDirFor(projectPath), folderName))
    if (reuseExisting) {
      const existing = await this.findWorktreeOf(branch, projectPath)
      const path = existing ?? (await this.#clearLostWorktree(checkout, branch, projectPath)) ?? newPath
      if (existing === undefined) await clearIdleBranch(checkout, branch)
      if (existing !== undefined || (await resolveCommit(checkout, `refs/heads/${branch}`))) {
        if (existing === undefined) await runGit(checkout, ['worktree', 'add', path, branch])
        if (request.fetchRemote !== undefined) await catchUp(path, request.fetchRemote, branch)
        return { path, branch }
      }
    }
    await refuseTakenName(checkout, branch)
    const start = await findStart(checkout, request)
    try {
      const add = ['worktree', 'add', '--no-track', '-b', branch, newPath, start]
      await runGit(checkout, add, { settings: [['checkout.workers', '8']] })
    } catch (error) {
      // Git clears away the folder, but not the branch.
      await runGit(checkout, ['update-ref', '-d', `refs/heads/${branch}`, start])
      throw error
    }
    return { path: newPath, branch }
  }

  /** Clears the registration of a branch's worktree whose folder is lost, and answers where that was. */
  async #clearLostWorktree(checkout: string, branch: string, projectPath: string): Promise<string | undefined> {
    const registration = (await readRegistrations(checkout)).find((one) => one.branch === branch)
    if (!registration) return undefined
    const { isLocked } = registration
    const path = resolve(registration.path)
    // One on a drive that is missing is not lost, and git keeps what is staged there.
    if (exists(path) || !this.#isManaged(path, projectPath) || !this.#needs.folders.isStorageThere(path)) {
      const message = `The branch "${branch}" is checked out at ${path}.`
      throw localizedError(message, 'worktree.checkedOut', { branch, path })
    }
    if (isLocked) {
      const message = `Cannot recover locked worktree registration for branch "${branch}": ${path}`
      throw localizedError(message, 'worktree.locked', { branch, path })
    }
    await runGit(checkout, ['worktree', 'remove', '--force', path])
    return path
  }

  /** Removes a worktree, and finishes an interrupted removal. Nothing outside of managed storage is ever deleted. */
  async removeWorktree(
    path: string,
    { force = false, withIgnored = false, projectPath, close }: RemoveOptions = {},
  ): Promise<void> {
    // Projects of the same name share a folder, so the worktree itself knows best where it belongs.
    const owner = (await findOwner(path)) ?? projectPath
    const folder = this.assertManagedWorktreePath(path, projectPath ?? owner ?? dirname(path))
    const registrations = owner === undefined ? [] : await readRegistrations(owner).catch(emptyWithoutRepository)
    const registration = registrations.find((one) => isSameFolder(one.path, folder))
    if (!registration || owner === undefined) {
      await removeUnknownFolder(folder, force)
      return
    }
    if (!force && exists(folder)) await refuseWork(folder, registration, withIgnored)
    await close?.()
    // Without force, git removes none that has submodules.
    await runGit(registrations[0]?.path ?? owner, ['worktree', 'remove', '--force', folder])
  }

  /** Keeps git from forgetting a worktree whose folder is elsewhere. */
  async lock(projectPath: string, path: string, reason: string): Promise<void> {
    await runGit(projectPath, ['worktree', 'lock', '--reason', reason, path])
  }

  async unlock(projectPath: string, path: string): Promise<void> {
    const worktree = (await readRegistrations(projectPath)).find((one) => isSameFolder(one.path, path))
    if (worktree?.isLocked) await runGit(projectPath, ['worktree', 'unlock', worktree.path])
  }

  /** Removes the worktree of a branch that is the application's own, and the branch, whatever they hold. */
  async discard(projectPath: string, branch: string): Promise<void> {
    const worktrees = await readRegistrations(projectPath).catch(emptyWithoutRepository)
    const worktree = worktrees.find((one) => one.branch === branch)
    if (worktree) {
      // Git locks a worktree while it makes it.
      await this.unlock(projectPath, worktree.path)
      await this.removeWorktree(worktree.path, { force: true, projectPath })
    }
    await this.deleteOwnBranch(projectPath, branch, { force: true })
  }

  /** Deletes a branch, unless the person has named it. One with commits that no other branch has takes `force`. */
  async deleteOwnBranch(projectPath: string, branch: string, { force = false } = {}): Promise<void> {
    if (!branch.startsWith(OWN_BRANCHES)) return
    const tip = await resolveCommit(projectPath, `refs/heads/${branch}`).catch(emptyWithoutRepository)
    if (typeof tip !== 'string') return
    if (!force && (await countOwnCommits(projectPath, `refs/heads/${branch}`, branch)) > 0) return
    await runGit(projectPath, ['branch', '-D', '--quiet', branch])
  }

  /** Merges what a worktree has on its branch. When that fails, the base checkout is as it was. */
  async integrate({
    worktreePath,
    baseBranch,
  }: {
    worktreePath: string
    baseBranch: string
  }): Promise<IntegrationResult> {
    const checkout = await findCheckout(worktreePath)
    const branch = await readBranch(checkout)
    if (branch === undefined) {
      const message = `Worktree at ${worktreePath} is not on a branch (detached HEAD).`
      throw localizedError(message, 'worktree.detached', { path: worktreePath })
    }
    await refuseMadeRepositories(checkout, baseBranch)
    if ((await listChanges(checkout)).length > 0) {
      const message = `Worktree at ${worktreePath} has uncommitted changes. Commit or discard them before integrating.`
      throw localizedError(message, 'worktree.uncommitted', { path: worktreePath })
    }
    const root = await findBaseCheckout(checkout, baseBranch)
    await refuseLosses(root, branch, baseBranch)
    // New commits may have arrived on the branch meanwhile.
    await findBaseCheckout(checkout, baseBranch)
    const before = await resolveCommit(root, 'HEAD')
    const tip = await resolveCommit(checkout, 'HEAD')
    await mergeOrAbort(root, branch, baseBranch, gitService.readAuthor(this.#needs.config))
    const after = await resolveCommit(root, 'HEAD')
    return { merged: true, fastForward: after === tip || after === before }
  }

  /** Answers the whole path of what may be removed as a worktree of the project. There need not be anything. */
  assertManagedWorktreePath(path: string, projectPath: string): string {
    const folder = resolve(path)
    const root = this.#needs.folders.managedWorktreeRoots(projectPath).find((one) => isBelow(one, folder))
    if (root === undefined) {
      throw localizedError(`Worktree path is outside LoomDesk managed storage: ${path}`, 'worktree.unmanaged', { path })
    }
    if (folder === resolve(projectPath)) {
      const message = `Refusing to remove the project checkout as a worktree: ${path}`
      throw localizedError(message, 'worktree.isProject', { path })
    }
    const entry = lstatSync(folder, { throwIfNoEntry: false })
    if (!entry) return folder
    if (entry.isSymbolicLink()) {
      const message = `Refusing to remove a symlink as a managed worktree: ${path}`
      throw localizedError(message, 'worktree.isLink', { path })
    }
    if (!isBelow(resolveRealPath(root), resolveRealPath(folder))) {
      throw localizedError(`Worktree path escapes LoomDesk managed storage: ${path}`, 'worktree.unmanaged', { path })
    }
    return folder
  }

  /** Finds the worktree of a branch in managed storage. One that the person has made elsewhere is theirs. */
  async findWorktreeOf(branch: string, projectPath: string): Promise<string | undefined> {
    const registration = (await readRegistrations(projectPath)).find(
      (one) => one.branch === branch && exists(one.path) && this.#isManaged(one.path, projectPath),
    )
    return registration && resolve(registration.path)
  }

  #isManaged(path: string, projectPath: string): boolean {
    const roots = this.#needs.folders.managedWorktreeRoots(projectPath)
    return roots.some((root) => isBelow(resolveRealPath(root), resolveRealPath(path)))
  }
}

async function refuseWork(
  path: string,
  { branch, commit, isLocked }: Registration,
  withIgnored: boolean,
): Promise<void> {
  if (isLocked) throw localizedError(`The worktree at ${path} is locked.`, 'worktree.isLocked', { path })
  if ((await countOwnCommits(path, commit, branch)) > 0) {
    const message = `The worktree at ${path} holds commits that no other branch has.`
    throw localizedError(message, 'worktree.unmerged', { path })
  }
  if ((await listChanges(path)).length > 0) {
    throw localizedError(`The worktree at ${path} has uncommitted changes.`, 'worktree.uncommitted', { path })
  }
  const files = withIgnored ? '' : (await findIgnored(path)).slice(0, NAMED_FILES).join(', ')
  if (files === '') return
  const message = `The worktree at ${path} holds files that git ignores: ${files}`
  throw localizedError(message, 'worktree.ignored', { path, files })
}

/** The top of the repository that a folder belongs to. */
async function findCheckout(folder: string): Promise<string> {
  try {
    const { stdout } = await runGit(folder, ['rev-parse', '--show-toplevel'])
    return resolve(stdout.replace(/\r?\n$/, ''))
  } catch (error) {
    refuseWithoutGit(error)
    if (!(error instanceof GitError) || !/not a git repository|must be run in a work tree/.test(error.message))
      throw error
    throw localizedError(`There is no git repository at ${folder}.`, 'worktree.noRepository', { path: folder }, error)
  }
}

/** Answers nothing for what names no commit. */
async function resolveCommit(folder: string, name: string): Promise<string | undefined> {
  const args = ['rev-parse', '--verify', '--quiet', '--end-of-options', `${name}^{commit}`]
  return (await unlessRefused(runGit(folder, args)))?.stdout.trim()
}

async function requireBranchName(checkout: string, branch: string): Promise<void> {
  // Git also takes "@{-1}" for a branch, which is the name of another one.
  const valid = await runGit(checkout, ['check-ref-format', '--branch', branch]).catch((error: unknown) => {
    if (error instanceof GitError && error.exitCode !== undefined) return undefined
    throw error
  })
  if (valid?.stdout.trim() === branch) return
  throw localizedError(`"${branch}" is not a valid branch name.`, 'worktree.branchName', { branch })
}

/** Letters of all languages stay. Git keeps two branches apart whose names differ only in the rest. */
export function toFolderName(branch: string): string {
  return branch.replaceAll(/[^\p{L}\p{M}\p{N}._-]+/gu, '-').slice(0, 100)
}

/** Adds a number to the path when another branch, or another project of the same name, has the folder already. */
async function findFreeFolder(checkout: string, path: string): Promise<string> {
  const registrations = await readRegistrations(checkout)
  const isTaken = (folder: string) => exists(folder) || registrations.some((one) => isSameFolder(one.path, folder))
  let free = path
  for (let number = 2; isTaken(free); number++) free = `${path}-${number}`
  return free
}

/** Fails when the name is taken. Git keeps branches as files, so none can have the name of a folder of others. */
async function refuseTakenName(checkout: string, branch: string): Promise<void> {
  const branches = await gitService.listBranches(checkout)
  if (branches.includes(branch)) {
    throw localizedError(`A branch "${branch}" already exists.`, 'worktree.branchExists', { branch })
  }
  const other = branches.find((name) => branch.startsWith(`${name}/`) || name.startsWith(`${branch}/`))
  if (other === undefined) return
  const message = `The branch "${other}" is in the way of "${branch}". Rename it, or use the folder itself.`
  throw localizedError(message, 'worktree.branchInTheWay', { branch, other })
}

async function findStart(checkout: string, { newBranch, baseBranch, fetchRemote }: CreateRequest): Promise<string> {
  const published = fetchRemote === undefined ? undefined : await fetchBranch(checkout, fetchRemote, newBranch)
  if (published !== undefined) return published
  const start = await resolveCommit(checkout, baseBranch ?? 'HEAD')
  if (start !== undefined) return start
  if (baseBranch === undefined) {
    throw localizedError('The repository has no commit yet, so nothing can be copied.', 'worktree.noCommit')
  }
  throw localizedError(`There is no branch "${baseBranch}".`, 'worktree.unknownBranch', { branch: baseBranch })
}

/** Answers nothing when the branch is no longer there, as after it was merged. */
async function fetchBranch(checkout: string, remote: string, branch: string): Promise<string | undefined> {
  const { stdout } = await runGit(checkout, ['remote'])
  if (!stdout.split('\n').includes(remote)) {
    throw localizedError(`The repository has no remote "${remote}".`, 'worktree.unknownRemote', { remote })
  }
  const tracking = `refs/remotes/${remote}/${branch}`
  try {
    await runGit(checkout, ['fetch', '--no-tags', '--', remote, `+refs/heads/${branch}:${tracking}`])
  } catch (error) {
    if (error instanceof GitError && error.message.includes("couldn't find remote ref")) return undefined
    throw error
  }
  return resolveCommit(checkout, tracking)
}

/** Fast-forwards a worktree to what others have published. Where that cannot be, the agent there has to merge. */
async function catchUp(path: string, remote: string, branch: string): Promise<void> {
  try {
    const published = await fetchBranch(path, remote, branch)
    if (published === undefined || (await findOverwritten(path, { source: published })).length > 0) return
    await runGit(path, ['merge', '--ff-only', '--quiet', published])
  } catch (error) {
    if (!(error instanceof GitError) || error.exitCode === undefined) throw error
  }
}

/** Deletes a branch without commits of its own, so that a new one begins where the project is now. */
async function clearIdleBranch(checkout: string, branch: string): Promise<void> {
  const ref = `refs/heads/${branch}`
  if ((await resolveCommit(checkout, ref)) === undefined || (await countOwnCommits(checkout, ref, branch)) > 0) return
  await runGit(checkout, ['branch', '-D', '--quiet', branch])
}

/** The repository whose worktree a folder is, by its main checkout. */
async function findOwner(path: string): Promise<string | undefined> {
  if (!exists(path)) return undefined
  try {
    const registrations = await readRegistrations(path)
    return registrations.some((one) => isSameFolder(one.path, path)) ? registrations[0]?.path : undefined
  } catch (error) {
    return emptyWithoutRepository(error)[0]
  }
}

async function removeUnknownFolder(folder: string, force: boolean): Promise<void> {
  if (!exists(folder)) return
  if (force) {
    await rm(folder, { recursive: true, force: true })
    return
  }
  if ((await readdir(folder)).length === 0) {
    await rmdir(folder)
    return
  }
  const message = `Git knows no worktree at ${folder}, and the folder is not empty.`
  throw localizedError(message, 'worktree.unknownFolder', { path: folder })
}

async function findBaseCheckout(checkout: string, baseBranch: string): Promise<string> {
  const registrations = await readRegistrations(checkout)
  const root = (registrations.find(({ branch }) => branch === baseBranch) ?? registrations[0])?.path ?? checkout
  const current = (await readBranch(root)) ?? 'HEAD'
  if (current !== baseBranch) {
    const message = `Base branch "${baseBranch}" is not checked out at ${root} (currently on "${current}"). Check out the base branch there before integrating.`
    throw localizedError(message, 'worktree.otherBranch', { baseBranch, path: root, current })
  }
  if (await resolveCommit(root, 'MERGE_HEAD')) {
    const message = `A merge is already under way at ${root}. Finish or abort it before integrating.`
    throw localizedError(message, 'worktree.merging', { path: root })
  }
  return root
}

/** Refuses a merge with conflicts, without room on the disk, or over files of the person's that git does not track. */
async function refuseLosses(root: string, branch: string, baseBranch: string): Promise<void> {
  const tree = await foreseeMerge(root, branch, baseBranch)
  if (tree && !(await hasRoom(root, 'HEAD', tree))) throw localizedError('The disk is full.', 'common.diskFull')
  const files = (await findOverwritten(root, { source: `refs/heads/${branch}`, tree })).join(', ')
  if (files === '') return
  throw localizedError(`"${branch}" would overwrite files in ${root}: ${files}`, 'worktree.unsaved', { files })
}

/**
 * Finds conflicts without touching a file, since nobody would clean up after a merge whose process dies. Answers the merged
 * tree, or nothing where only the merge itself can tell.
 */
async function foreseeMerge(root: string, branch: string, baseBranch: string): Promise<string | undefined> {
  // Strategies of the person's own may solve what is a conflict without them.
  const strategies = ['config', '--get-regexp', String.raw`^(branch\..*\.mergeoptions|pull\.twohead)$`]
  if (await unlessRefused(runGit(root, strategies))) return undefined
  const merge = ['merge-tree', '--write-tree', '--stdin', '--name-only', '--no-messages']
  const input = `refs/heads/${baseBranch} refs/heads/${branch}\n`
  const { stdout } = await runGit(root, merge, { asPerson: true, input }).catch((error: unknown) => {
    // Before version 2.39, git knows no such merges.
    if (error instanceof GitError) return { stdout: '' }
    throw error
  })
  const [isClean, tree, ...files] = stdout.split('\0')
  if (isClean === '0') throw conflictError(branch, baseBranch, files.filter((path) => path !== '').join(', '))
  return tree
}

async function mergeOrAbort(
  root: string,
  branch: string,
  baseBranch: string,
  settings: readonly GitSetting[],
): Promise<void> {
  try {
    await runGit(root, ['merge', '--no-edit', branch], { asPerson: true, settings })
    const conflicts = await listConflicts(root)
    if (conflicts.length > 0) throw new Error(`merge left ${conflicts.length} conflicted path(s)`)
  } catch (error) {
    const files = (await listConflicts(root)).join(', ')
    // No merge was in progress before, so this one is ours to abort.
    if (await resolveCommit(root, 'MERGE_HEAD')) await runGit(root, ['merge', '--abort']).catch(() => {})
    if (files) throw conflictError(branch, baseBranch, files, error)
    const reason = formatError(error)
    const message = describeAbort(branch, baseBranch, reason)
    // Git does not begin where it would lose what is not committed, and lists that in lines of its own.
    const unsaved = /would be overwritten by merge/.test(reason) ? [...reason.matchAll(/^\t(.+)$/gm)] : []
    if (unsaved.length > 0) {
      throw localizedError(message, 'worktree.unsaved', { files: unsaved.map(([, file]) => file).join(', ') }, error)
    }
    throw localizedError(message, 'worktree.mergeFailed', { baseBranch, reason }, error)
  }
}

function conflictError(branch: string, baseBranch: string, files: string, cause?: unknown): Error {
  return localizedError(describeAbort(branch, baseBranch, files), 'worktree.conflict', { baseBranch, files }, cause)
}

function describeAbort(branch: string, baseBranch: string, reason: string): string {
  return `Merge of "${branch}" into "${baseBranch}" conflicted and was aborted. Resolve conflicts manually (this tool does not auto-resolve): ${reason}`
}

/** The files that a merge has left with both sides. */
export async function listConflicts(root: string): Promise<string[]> {
  const { stdout } = await runGit(root, ['diff', '--name-only', '--diff-filter=U', '-z'])
  return splitList(stdout)
}

function isBelow(root: string, path: string): boolean {
  return path !== root && isPathInside(root, path)
}
