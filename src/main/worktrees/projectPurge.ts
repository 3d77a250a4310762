/*
 * Moves worktree copies that no active session works in to a quarantine under the data folder, and
 * deletes them once their time is up. A preview lists the candidates and stays in memory; apply
 * takes ids from it, writes a manifest and then moves the folders. Restore and removeExpired work
 * from that manifest alone, so they also work after a restart. It is therefore written before the
 * first move, and kept when a failed move could not be fully undone. While a copy is away its
 * worktree stays locked in git, and it is unlocked when the copy is back or removed for good.
 */
import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { lstat, readdir, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { isPathInside } from '@loomdesk/engine-shared'
import { hasErrorCode, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import { type ChannelRequest, localizedError } from '@loomdesk/ipc'
import type { PurgeCandidate, PurgePreview, PurgeRecovery } from '@loomdesk/ipc/areas/projectPurge'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'
import type { SessionRecord } from '../sessions/index.ts'
import { findWork } from './findWork.ts'
import { isProjectGone, listLeftCopies } from './leftCopies.ts'
import { exists, finishMove, moveFolder, removeLeftovers } from './moveFolder.ts'
import type { WorktreeFolders } from './worktreeFolders.ts'
import type { WorktreeManager } from './worktreeManager.ts'

interface Needs extends Pick<ServiceBase, 'dataDir' | 'log' | 'now'> {
  folders: WorktreeFolders
  manager: WorktreeManager
  listSessions(): readonly Pick<SessionRecord, 'archived' | 'workspaceRoot' | 'worktreePath'>[]
  /** Whether an agent or something in the background is at work there. */
  isBusy?(folder: string): boolean
  newId?(): string
}

const DAY_MS = 24 * 60 * 60 * 1000

/**
 * The items stay unknown here, so that a manifest with a damaged list gets its own message from
 * readManifest.
 */
const manifestSchema = z.object({
  operationId: z.string().min(1),
  projectId: z.string().min(1),
  createdAt: z.string().min(1),
  expiresAt: z.string().min(1),
  status: z.string().optional(),
  restoredAt: z.string().optional(),
  items: z.unknown(),
})
const itemsSchema = z.array(
  z.object({ source: z.string(), destination: z.string(), label: z.string(), bytes: z.number() }),
)

interface Manifest extends Omit<z.infer<typeof manifestSchema>, 'items'> {
  items: z.infer<typeof itemsSchema>
}

/** Puts copies that nobody needs any more aside, from where they can be restored until they expire. */
export class ProjectPurge {
  readonly #needs: Needs
  readonly #root: string
  /**
   * Previews do not outlive the process. An entry goes when its apply succeeds, so a refused or
   * failed one can be tried again with the same id.
   */
  readonly #previews = new Map<string, PurgePreview>()

  constructor(needs: Needs) {
    this.#needs = needs
    this.#root = join(needs.dataDir, 'purge-quarantine')
  }

  async preview(projectId: string): Promise<PurgePreview> {
    const items = isProjectGone(projectId) ? await this.#listLeft(projectId) : await this.#listUnused(projectId)
    const recoveries = this.#listManifests().filter((one) => one.projectId === projectId && !isRestored(one))
    // The largest copies come first.
    items.sort((a, b) => b.bytes - a.bytes)
    const preview = { previewId: this.#newId(), projectId, items, recoveries: recoveries.map(toRecovery) }
    this.#previews.set(preview.previewId, preview)
    return preview
  }

  #listLeft(projectId: string): Promise<PurgeCandidate[]> {
    // No git work is looked up for these copies: zero changes and commits mean that nothing was
    // counted, and isLeft tells them from copies that were examined.
    const unused = listLeftCopies(projectId, this.#needs.folders).filter((path) => !this.#isUsed(path))
    return Promise.all(
      unused.map(async (path) => ({
        id: candidateId('worktree', path),
        label: basename(path),
        path,
        bytes: await measure(path),
        changes: 0,
        commits: 0,
        isLeft: true,
      })),
    )
  }

  async #listUnused(projectId: string): Promise<PurgeCandidate[]> {
    const worktrees = await this.#needs.manager.listWorktrees(projectId)
    // Git can list a worktree whose folder is gone, so the folder has to exist before it is
    // measured.
    const unused = worktrees.filter(
      ({ path, isCurrent, isLocked }) =>
        !isCurrent && !isLocked && existsSync(path) && this.#isManaged(path, projectId) && !this.#isUsed(path),
    )
    return Promise.all(
      unused.map(async ({ path, branch }): Promise<PurgeCandidate> => {
        const [bytes, work] = await Promise.all([measure(path), findWork(path, branch)])
        // The branch is empty while none is checked out, and the folder name stands in for it.
        return { id: candidateId('worktree', path), label: branch || basename(path), path, bytes, ...work }
      }),
    )
  }

  async apply(request: ChannelRequest<'project:purgeApply'>): Promise<PurgeRecovery> {
    const { previewId, projectId, itemIds, retentionDays } = request
    const preview = this.#previews.get(previewId)
    // Filtering the preview's items means that a path never comes from the request itself. The Set
    // lets repeated ids pass: [a, a] chooses one item for one distinct id, while [a, b] with b
    // unknown chooses one for two and is refused. An unknown preview has no projectId and fails
    // the first test.
    const chosen = preview?.items.filter(({ id }) => itemIds.includes(id)) ?? []
    if (preview?.projectId !== projectId || chosen.length < new Set(itemIds).size) {
      throw localizedError('La vista previa ya no vale. Vuelve a buscar.', 'purge.outdated')
    }
    // Time has passed since the preview, so each copy is checked again, and all of them before
    // anything is written or moved.
    for (const { path } of chosen) {
      assertMovable(path)
      if (!this.#isUsed(path)) continue
      throw localizedError(`A session works in this copy again: ${path}`, 'purge.inUse', { path })
    }
    const operationId = this.#newId()
    const folder = this.#locate(operationId)
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    const { now } = this.#needs
    // The index keeps two copies with the same folder name apart, as in 0-shop and 1-shop. With 30
    // days of retention, an operation of 2027-01-01 expires on 2027-01-31.
    const manifest: Manifest = {
      operationId,
      projectId,
      createdAt: new Date(now()).toISOString(),
      expiresAt: new Date(now() + retentionDays * DAY_MS).toISOString(),
      status: 'quarantined',
      items: chosen.map(({ path, label, bytes }, index) => ({
        source: path,
        destination: join(folder, `${index}-${basename(path)}`),
        label,
        bytes,
      })),
    }
    // Whatever a crash leaves half moved can be restored.
    this.#write(manifest)
    try {
      // The lock comes before the move, so that there is no moment in which git sees an unlocked
      // worktree without its folder.
      await this.#moveAll(manifest.items, async ({ source, destination }) => {
        // Git would forget a worktree that is not in its place.
        if (!isProjectGone(projectId)) await this.#needs.manager.lock(projectId, source, `LoomDesk ${operationId}`)
        await moveFolder(source, destination, this.#needs.log)
      })
    } catch (error) {
      // By now #moveAll has tried to put everything back. Copies still in quarantine keep their
      // locks, since #unlock passes over sources that do not exist.
      await this.#unlock(manifest)
      // The manifest stays until every folder is back, so that the rest can be restored later.
      if (manifest.items.every(({ source }) => exists(source))) await rm(folder, { recursive: true, force: true })
      throw error
    }
    // The paths in this preview have moved, so it must not be applied twice.
    this.#previews.delete(previewId)
    return toRecovery(manifest)
  }

  /** Puts all of an operation back, or nothing. */
  async restore(operationId: string): Promise<PurgeRecovery> {
    // The id becomes part of a path, so it is checked before it is used to find the manifest.
    assertId(operationId, 'La operación')
    const manifest = readManifest(this.#locate(operationId))
    if (isRestored(manifest)) return toRecovery(manifest)
    const { items } = manifest
    // An item in neither place was caught in the middle of a move. Putting aside leaves it near
    // the destination and restoring leaves it near the source, so both are tried.
    for (const { source, destination } of items) {
      if (exists(source) || exists(destination)) continue
      await finishMove(destination)
      await finishMove(source)
    }
    // With a folder in both places there is no telling which one holds the work, so nothing is
    // moved.
    const twice = items.find(({ source, destination }) => exists(source) && exists(destination))
    if (twice) {
      const message = `La recuperación tiene dos copias de: ${twice.source}`
      throw localizedError(message, 'purge.twice', { path: twice.source })
    }
    // Copies already in their places, for instance after a failed apply that was partly undone,
    // need no move.
    const missing = items.filter(({ source }) => !exists(source))
    // Source and destination change places here, so that #moveAll takes copies back into
    // quarantine if a later one fails.
    await this.#moveAll(
      missing.map((item) => ({ ...item, source: item.destination, destination: item.source })),
      async ({ source, destination, label }) => {
        if (!exists(source)) {
          throw localizedError(`Falta el elemento en cuarentena: ${label}`, 'purge.missing', { name: label })
        }
        // The folder that held the copies may be gone by now.
        mkdirSync(dirname(destination), { recursive: true, mode: 0o700 })
        await moveFolder(source, destination, this.#needs.log)
      },
    )
    await this.#unlock(manifest)
    const restored = { ...manifest, status: 'restored', restoredAt: new Date(this.#needs.now()).toISOString() }
    // The manifest stays with its new status, which makes a second restore harmless. Its folder
    // goes when the operation expires.
    this.#write(restored)
    return toRecovery(restored)
  }

  /** Deletes for good what can no longer be restored. Branches with commits of their own stay. */
  async removeExpired(): Promise<void> {
    const { manager, log, now } = this.#needs
    for (const manifest of this.#listManifests()) {
      const { operationId, projectId, expiresAt, items } = manifest
      if (Date.parse(expiresAt) > now()) continue
      try {
        // This has to be read before the quarantine is deleted. A copy that is back in its place
        // is not lost, and must not be removed by force below.
        const lost = isRestored(manifest) ? [] : items.filter(({ source }) => !exists(source))
        await rm(this.#locate(operationId), { recursive: true, force: true })
        for (const { source, label } of isProjectGone(projectId) ? [] : lost) {
          // The order matters: apply locked the worktree, and git deletes no branch that a
          // worktree still has checked out.
          await manager.unlock(projectId, source)
          await manager.removeWorktree(source, { force: true, projectPath: projectId })
          await manager.deleteOwnBranch(projectId, label)
        }
        // This runs for restored operations as well, since any move may have left something behind
        // at the source.
        for (const { source } of items) await removeLeftovers(source)
      } catch (error) {
        // One operation that fails does not keep the others from being removed.
        log.warn({ err: error, operationId }, 'What has expired in quarantine could not be removed')
      }
    }
  }

  /** Unlocks the worktrees that are in their places again. */
  async #unlock({ projectId, items }: Manifest): Promise<void> {
    if (isProjectGone(projectId)) return
    for (const { source } of items) if (exists(source)) await this.#needs.manager.unlock(projectId, source)
  }

  /** Moves all items or none: after a failure, those that were moved go back. */
  async #moveAll(items: Manifest['items'], moveOne: (item: Manifest['items'][number]) => Promise<void>): Promise<void> {
    const { log } = this.#needs
    // The last one moved stands first, so the way back is in reverse order. The item that failed
    // is not in the list, so moveOne must leave it in place itself.
    const moved: Manifest['items'] = []
    try {
      for (const item of items) {
        await moveOne(item)
        moved.unshift(item)
      }
    } catch (error) {
      for (const { source, destination } of moved) {
        // A folder that cannot be restored does not keep the others from it.
        await moveFolder(destination, source, log).catch((err: unknown) =>
          log.error({ err, source }, 'A copy could not go back to its place'),
        )
      }
      // The caller gets the first error; those from the way back are only logged.
      throw error
    }
  }

  #isManaged(path: string, projectPath: string): boolean {
    try {
      this.#needs.manager.assertManagedWorktreePath(path, projectPath)
      return true
    } catch {
      return false
    }
  }

  /** Archived sessions do not need their copies: when somebody goes on with one, it works in the project. */
  #isUsed(path: string): boolean {
    const { listSessions, isBusy } = this.#needs
    // A session without a worktreePath is judged by its workspaceRoot, which finds those that work
    // in a copy without recording it. When isBusy is not given, nothing counts as busy.
    const isPlaceOf = ({ archived, workspaceRoot, worktreePath }: ReturnType<typeof listSessions>[number]) =>
      !archived && isPathInside(path, worktreePath ?? workspaceRoot)
    return listSessions().some(isPlaceOf) || isBusy?.(path) === true
  }

  #listManifests(): Manifest[] {
    const names = existsSync(this.#root) ? readdirSync(this.#root) : []
    return names.flatMap((name) => {
      try {
        return readManifest(this.#locate(name))
      } catch (error) {
        // An entry without a readable manifest is passed over, so that it does not hide the other
        // operations.
        this.#needs.log.warn({ err: error, name }, 'A quarantine cannot be read')
        return []
      }
    })
  }

  #write(manifest: Manifest): void {
    writeJsonAtomic(join(this.#locate(manifest.operationId), 'manifest.json'), manifest, 2, { mode: 0o600 })
  }

  #locate(operationId: string): string {
    return join(this.#root, operationId)
  }

  #newId(): string {
    return this.#needs.newId?.() ?? crypto.randomUUID()
  }
}

/**
 * The id follows from the path alone, so the same copy has the same id in each preview.
 */
function candidateId(category: string, path: string): string {
  return `${category}:${Buffer.from(path).toString('base64url')}`
}

/**
 * Word characters, dots and hyphens pass; a slash, as in ../x, or an empty id does not.
 */
function assertId(id: string, label: string): void {
  if (!/^[\w.-]+$/.test(id)) throw localizedError(`${label} no es válido.`, 'purge.invalidId')
}

function readManifest(folder: string): Manifest {
  const { data } = manifestSchema.safeParse(JSON.parse(readFileSync(join(folder, 'manifest.json'), 'utf8')))
  if (!data) throw localizedError('El manifiesto de recuperación no es válido.', 'purge.damaged')
  const { data: items } = itemsSchema.safeParse(data.items)
  if (!items) throw localizedError('El manifiesto no contiene elementos.', 'purge.damaged')
  return { ...data, items }
}

function isRestored({ status, restoredAt }: Manifest): boolean {
  return status === 'restored' || restoredAt !== undefined
}

function toRecovery(manifest: Manifest): PurgeRecovery {
  const { operationId, projectId, createdAt, expiresAt, items } = manifest
  // These are the sizes from the preview, not measured again.
  const bytes = items.reduce((sum, item) => sum + item.bytes, 0)
  return {
    operationId,
    projectId,
    createdAt,
    expiresAt,
    restored: isRestored(manifest),
    itemCount: items.length,
    bytes,
  }
}

function assertMovable(path: string): void {
  // lstat looks at the link itself, where stat would report the folder behind it.
  const entry = lstatSync(path, { throwIfNoEntry: false })
  if (!entry) throw localizedError(`El elemento ya no existe: ${path}`, 'purge.gone', { path })
  if (entry.isSymbolicLink()) throw localizedError(`No se mueve un enlace simbólico: ${path}`, 'purge.isLink', { path })
  if (entry.isFile() || entry.isDirectory()) return
  throw localizedError(`Tipo de elemento no permitido: ${path}`, 'purge.notAllowed', { path })
}

/** Links count nothing, and are not followed. */
async function measure(path: string): Promise<number> {
  // What vanishes between the listing of its folder and this call counts as 0 bytes. Other errors
  // end the measurement.
  const entry = await lstat(path).catch((error: unknown) => {
    if (hasErrorCode(error, 'ENOENT')) return undefined
    throw error
  })
  if (entry?.isFile()) return entry.size
  if (!entry?.isDirectory()) return 0
  let bytes = 0
  for (const name of await readdir(path)) bytes += await measure(join(path, name))
  return bytes
}
