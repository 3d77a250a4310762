/*
 * Keeps, for each project, a list of folders elsewhere on the disk in one JSON file. `link`
 * resolves and checks a folder before storing it with an identity taken from the file system.
 * `resolve` compares that identity again, so it answers for the folder that was linked and not for
 * whatever now has its path. Changes go through `StoredFile.change`, and what leaves the class has
 * no identity in it.
 */
import { randomUUID } from 'node:crypto'
import { statSync } from 'node:fs'
import { join } from 'node:path'
import { resolveRealPath } from '@loomdesk/engine-core/access'
import { isPathInside } from '@loomdesk/engine-shared'
import { StoredFile } from '@loomdesk/engine-shared/storage'
import { localizedError } from '@loomdesk/ipc'
import type { LinkedFolder } from '@loomdesk/ipc/areas/documents'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'

/**
 * Loose objects keep fields that this schema does not know, so they survive when the file is
 * written again.
 */
const StoredFolder = z.looseObject({
  id: z.string(),
  /** The path, in which no links are left. */
  path: z.string(),
  readOnly: z.boolean(),
  /** Tells the folder from another one that has taken its place. */
  identity: z.string(),
})
type StoredFolder = z.infer<typeof StoredFolder>

const FoldersFile = z.looseObject({ projects: z.record(z.string(), z.array(StoredFolder)) })

/** Interfaces know the failures by their code, at the beginning of the message. */
const failures = {
  linked_folder_unavailable: ['The linked folder is gone, or another one has taken its place.', 'unavailable'],
  linked_folder_read_only: ['The folder is linked for reading only.', 'readOnly'],
  linked_folder_overlap: ['The folder lies in another linked one, or holds it.', 'overlap'],
  linked_folder_owned: ['The folder belongs to the documents of the project already.', 'owned'],
} as const

/**
 * For `linked_folder_owned`, the message starts with that code and the translation key ends in
 * `linked.owned`.
 */
export function linkedFolderError(code: keyof typeof failures, cause?: unknown): Error {
  const [sentence, reason] = failures[code]
  return localizedError(`${code}: ${sentence}`, `documentFailures.linked.${reason}`, undefined, cause)
}

/** The folders elsewhere on the computer whose files belong to the documents of projects. */
export class ProjectLinkedFolders {
  readonly #file: StoredFile<z.infer<typeof FoldersFile>>

  constructor({ dataDir, log }: Pick<ServiceBase, 'dataDir' | 'log'>) {
    this.#file = new StoredFile(join(dataDir, 'linked-folders.json'), {
      schema: FoldersFile,
      empty: { version: 1, projects: {} },
      onDamage: (damage) => log.error(damage, 'The list of linked folders is damaged'),
    })
  }

  /**
   * Does not look at the disk, so folders that are gone are listed as well. `resolve` is what
   * checks them.
   */
  list(projectId: string): LinkedFolder[] {
    return this.#listStored(projectId).map(toLinkedFolder)
  }

  /** `ownDocuments` is where the project's own documents lie. */
  async link(projectId: string, folder: Omit<LinkedFolder, 'id'>, ownDocuments: string): Promise<LinkedFolder> {
    // Later checks compare paths as text, which works only once links are resolved on both sides.
    const path = resolveRealPath(folder.path)
    const identity = identify(path)
    if (identity === undefined) {
      const refusal = localizedError(`"${folder.path}" no es una carpeta`, 'documentFailures.noFolder', {
        root: folder.path,
      })
      throw Object.assign(refusal, { code: 'ENOTDIR' })
    }
    // Refuses a folder that lies within the project's own documents, whose path is resolved for
    // the same reason.
    if (isPathInside(resolveRealPath(ownDocuments), path)) throw linkedFolderError('linked_folder_owned')
    const added: StoredFolder = { id: randomUUID(), path, readOnly: folder.readOnly, identity }
    // The overlap is checked on the very contents that the folder is added to. Throwing in here
    // leaves no new contents to store.
    await this.#file.change((file) => {
      const known = file.projects[projectId] ?? []
      // Checked in both directions: with `/a/b` linked, neither `/a/b/c` nor `/a` can be added.
      // Folders of other projects are not compared, so two projects may link the same one.
      if (known.some((other) => isPathInside(other.path, path) || isPathInside(path, other.path))) {
        throw linkedFolderError('linked_folder_overlap')
      }
      return { ...file, projects: { ...file.projects, [projectId]: [...known, added] } }
    })
    return toLinkedFolder(added)
  }

  /** Fails when the folder is gone, or is another one now. */
  resolve(projectId: string, linkedFolderId: string): LinkedFolder {
    const folder = this.#listStored(projectId).find(({ id }) => id === linkedFolderId)
    // An unknown id, a missing folder and a different folder at the same path all give the same
    // failure.
    if (!folder || identify(folder.path) !== folder.identity) throw linkedFolderError('linked_folder_unavailable')
    return toLinkedFolder(folder)
  }

  /**
   * Takes the folder off the list and leaves its files alone. An unknown id changes nothing and
   * does not fail.
   */
  async unlink(projectId: string, linkedFolderId: string): Promise<void> {
    await this.#change(projectId, (folders) => folders.filter(({ id }) => id !== linkedFolderId))
  }

  async clear(projectId: string): Promise<void> {
    // Spares a write for projects without linked folders.
    if (this.#listStored(projectId).length > 0) await this.#change(projectId, () => [])
  }

  #listStored(projectId: string): readonly StoredFolder[] {
    return this.#file.read().projects[projectId] ?? []
  }

  async #change(projectId: string, change: (folders: readonly StoredFolder[]) => StoredFolder[]): Promise<void> {
    await this.#file.change((file) => {
      // Takes the project out of the record and puts it back only if folders are left, so no empty
      // lists pile up.
      const { [projectId]: folders = [], ...projects } = file.projects
      const left = change(folders)
      return { ...file, projects: left.length > 0 ? { ...projects, [projectId]: left } : projects }
    })
  }
}

function toLinkedFolder({ id, path, readOnly }: StoredFolder): LinkedFolder {
  return { id, path, readOnly }
}

/** Tells a folder from all others. Nothing for what is no folder. */
function identify(path: string): string | undefined {
  // File numbers can exceed what a plain number holds exactly, and two folders could then look the
  // same, hence `bigint`. A missing path gives undefined instead of throwing.
  const stats = statSync(path, { throwIfNoEntry: false, bigint: true })
  return stats?.isDirectory() ? `${stats.dev}:${stats.ino}` : undefined
}
