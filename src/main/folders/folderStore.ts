import { readdirSync } from 'node:fs'
import { basename, isAbsolute, join, posix, resolve, sep } from 'node:path'
import { localizedError } from '@loomdesk/ipc'
import type { WorkspaceFolder } from '@loomdesk/ipc/areas/folder'
import { hasErrorCode, StoredFile } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import { ARTIFACTS_DIRECTORY, PROJECTS_DIRECTORY, SESSIONS_DIRECTORY } from '../../shared/documents/innerLibraries.ts'
import type { ServiceBase } from '../service/index.ts'

const OpenFolder = z.looseObject({
  /** Absolute. */
  path: z.string(),
  addedAt: z.string().optional(),
  docsPath: z.string().optional(),
  worktreesPath: z.string().optional(),
})
type OpenFolder = z.infer<typeof OpenFolder>

const FoldersFile = z.looseObject({
  /** The folders of the sessions that were there before the list began are in it. */
  seeded: z.boolean().default(false),
  folders: z.array(OpenFolder),
})
type FoldersFile = z.infer<typeof FoldersFile>

/** The place of documents in a folder, unless the person has chosen another one. */
const DOCS = 'docs'

type Needs = Pick<ServiceBase, 'dataDir' | 'log' | 'now'>

/** The folders of the sidebar, kept in `folders.json`. */
export class FolderStore {
  readonly #file: StoredFile<FoldersFile>
  readonly #log: Needs['log']
  readonly #now: () => number

  constructor({ dataDir, log, now }: Needs) {
    this.#log = log
    this.#file = new StoredFile(join(dataDir, 'folders.json'), {
      schema: FoldersFile,
      empty: { version: 1, seeded: false, folders: [] },
      onDamage: (damage) => log.error(damage, 'The list of folders is damaged'),
    })
    this.#now = now
  }

  /** Describes the folders as the interfaces show them. */
  describe(): WorkspaceFolder[] {
    return this.list().map(({ path, docsPath, worktreesPath }) => ({
      path,
      name: basename(path) || path,
      ...lookAt(path),
      ...(holdsDocuments(resolve(path, docsPath ?? DOCS)) && { hasDocuments: true }),
      ...(docsPath !== undefined && { docsPath }),
      ...(worktreesPath !== undefined && { worktreesPath }),
    }))
  }

  list(): OpenFolder[] {
    return this.#file.read().folders
  }

  /** Changes nothing for a folder that is already there. */
  async add(path: string): Promise<void> {
    await this.#file.change((file) => ({ ...file, folders: this.#withFolders(file.folders, [path]) }))
  }

  /**
   * Adds the folder of a session that was just made. A failure is only logged, or the caller would make another
   * session.
   */
  async show(path: string): Promise<void> {
    try {
      await this.add(path)
    } catch (error) {
      this.#log.error({ err: error, path }, 'The folder of a session could not be added to the sidebar')
    }
  }

  async remove(path: string): Promise<void> {
    const removed = resolve(path)
    await this.#file.change((file) => ({ ...file, folders: file.folders.filter((folder) => folder.path !== removed) }))
  }

  /** The first call ever adds these folders, every later one does nothing. */
  async seedOnce(paths: readonly string[]): Promise<void> {
    if (this.#file.read().seeded) return
    await this.#file.change((file) =>
      file.seeded ? file : { ...file, seeded: true, folders: this.#withFolders(file.folders, paths) },
    )
  }

  /** Finds where the documents of a folder lie. It need not be one of the sidebar. */
  docsDirectory(folderPath: string): string {
    const folder = resolve(folderPath)
    return resolve(folder, this.list().find(({ path }) => path === folder)?.docsPath ?? DOCS)
  }

  /** Null stands for the usual place. */
  async setDocsPath(path: string, docsPath: string | null): Promise<void> {
    await this.#set(path, 'docsPath', docsPath === null ? undefined : normalizeDocsPath(docsPath))
  }

  /** Null stands for the usual place. */
  async setWorktreesPath(path: string, worktreesPath: string | null): Promise<void> {
    await this.#set(path, 'worktreesPath', worktreesPath?.trim() || undefined)
  }

  async #set(path: string, field: 'docsPath' | 'worktreesPath', value: string | undefined): Promise<void> {
    const changed = resolve(path)
    await this.#file.change((file) => ({
      ...file,
      folders: file.folders.map((folder) => {
        if (folder.path !== changed) return folder
        const { [field]: _, ...rest } = folder
        return value === undefined ? rest : { ...rest, [field]: value }
      }),
    }))
  }

  #withFolders(folders: readonly OpenFolder[], paths: readonly string[]): OpenFolder[] {
    const known = new Set(folders.map(({ path }) => path))
    const added = [...new Set(paths.map((path) => resolve(path)))].filter((path) => !known.has(path))
    const addedAt = new Date(this.#now()).toISOString()
    return [...folders, ...added.map((path) => ({ path, addedAt }))]
  }
}

/** The folders of projects, sessions and artifacts, which are no documents of the folder itself. */
const othersDirectories = new Set([PROJECTS_DIRECTORY, SESSIONS_DIRECTORY, ARTIFACTS_DIRECTORY])

function holdsDocuments(path: string): boolean {
  try {
    return readdirSync(path).some((name) => !othersDirectories.has(name))
  } catch {
    return false
  }
}

function lookAt(path: string): Pick<WorkspaceFolder, 'diskEmpty' | 'isGone'> {
  try {
    return { diskEmpty: readdirSync(path).length === 0 }
  } catch (error) {
    return { diskEmpty: true, ...(hasErrorCode(error, 'ENOENT', 'ENOTDIR') && { isGone: true }) }
  }
}

/** Answers the path as it is stored: whole when absolute, else relative to the folder. */
function normalizeDocsPath(docsPath: string): string {
  const trimmed = docsPath.trim()
  if (!trimmed) throw localizedError('La carpeta de documentos no puede estar vacía.', 'folder.docsPathEmpty')
  if (isAbsolute(trimmed) || /^[a-z]:[/\\]/i.test(trimmed))
    return sep === '\\' ? resolve(trimmed) : posix.normalize(trimmed)

  const relative = posix.normalize(trimmed.replaceAll('\\', '/')).replace(/\/+$/, '')
  if (!relative || relative === '.') {
    throw localizedError('La carpeta de documentos no puede ser la propia carpeta.', 'folder.docsPathIsFolder')
  }
  return relative
}
