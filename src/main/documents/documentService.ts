/*
 * Turns a description of a library, made of ids or a folder path, into a root on the disk, and
 * wraps that root in an `OpenLibrary` that does the reading and writing. `resolveRoot` chooses the
 * case and waits for the project's folder where it needs one; `locateOwn`, `resolveLinkedRoot` and
 * `openRoot` work without waiting, for callers that know the folder already. Failures are thrown
 * with a key for translation or as a `DocumentServiceError`, whose code `findRoot` uses to tell an
 * absent folder from a real failure.
 */
import { resolve } from 'node:path'
import { localizedError } from '@loomdesk/ipc'
import type { DocumentLibrary, LinkedFolder } from '@loomdesk/ipc/areas/documents'
import type { Project, ProjectResult } from '@loomdesk/ipc/areas/project'
import type { FolderStore } from '../folders/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionRecord } from '../sessions/index.ts'
import { DocumentServiceError } from './documentError.ts'
import { ARTIFACTS_DIRECTORY } from '../../shared/documents/innerLibraries.ts'
import { type DocumentRoot, locateDocuments, requireFolder } from './documentRoot.ts'
import { ProjectLinkedFolders } from './linkedFolders.ts'
import { type LibraryNeeds, OpenLibrary } from './openLibrary.ts'

export interface DocumentServiceNeeds extends LibraryNeeds, Pick<ServiceBase, 'log'> {
  folders: Pick<FolderStore, 'docsDirectory' | 'list'>
  /** Fails for an unknown session, and for one that works on another machine. */
  getSession(sessionId: string): Pick<SessionRecord, 'projectPath' | 'projectId'>
  readProject(projectId: string): Promise<ProjectResult<{ project: Pick<Project, 'repoPath'> }>>
}

/** The folder in which something lies, and the project that it belongs to. */
interface Owner {
  projectPath: string
  projectId?: string | undefined
}

/** Finds the libraries of documents. All that anybody does with documents goes through one of them. */
export class DocumentService {
  readonly links: ProjectLinkedFolders
  readonly #needs: DocumentServiceNeeds

  constructor(needs: DocumentServiceNeeds) {
    this.#needs = needs
    this.links = new ProjectLinkedFolders(needs)
  }

  async open(library: DocumentLibrary): Promise<OpenLibrary> {
    return this.openRoot(await this.resolveRoot(library))
  }

  openRoot(root: DocumentRoot): OpenLibrary {
    return new OpenLibrary(root, this.#needs)
  }

  /** Looks at nothing on the disk, except at a linked folder. */
  async resolveRoot(library: DocumentLibrary): Promise<DocumentRoot> {
    const { projectFilesId, linkedFolderId, folderPath, projectId } = library
    if (projectFilesId !== undefined && linkedFolderId !== undefined) {
      // The path is not used. The call is there for its failure: an unknown project, or one
      // without a folder, is refused before the link is looked up.
      await this.#resolveProjectPath(projectFilesId)
      return this.resolveLinkedRoot(projectFilesId, linkedFolderId)
    }
    // With both ids, `projectFilesId` decides the folder and the session is not looked up, but its
    // id still goes on to `locateOwn`.
    if (projectFilesId !== undefined || library.sessionId !== undefined) {
      return this.locateOwn(await this.resolveOwnerFolder(library), library.sessionId)
    }
    if (folderPath !== undefined) return this.locateOwn({ projectPath: this.#resolveFolderPath(folderPath) })
    // Unlike `projectFilesId`, this id serves only to find the folder. It is not passed on, so the
    // result is the library of the folder, not that of the project.
    if (projectId !== undefined) return this.locateOwn({ projectPath: await this.#resolveProjectPath(projectId) })
    throw new Error('Falta el alcance de la biblioteca documental')
  }

  /** The documents of a project, else those of a session, else those of the folder. */
  locateOwn({ projectPath, projectId }: Owner, sessionId?: string): DocumentRoot {
    const docsDirectory = this.#needs.folders.docsDirectory(projectPath)
    return { owner: projectPath, ...locateDocuments(docsDirectory, { projectId, sessionId }) }
  }

  resolveLinkedRoot(projectId: string, linkedFolderId: string): DocumentRoot {
    // `verify` repeats this lookup later, so a link that can no longer be resolved fails then too.
    // `path` and `readOnly` stay as the first lookup gave them.
    const find = () => this.links.resolve(projectId, linkedFolderId)
    const { path, readOnly } = find()
    return { path, holdsArtifacts: false, link: { readOnly, verify: () => void find() } }
  }

  /** The folder in which a session or a project lies, for what is kept beside its documents. */
  async resolveOwnerFolder({ projectFilesId, sessionId }: DocumentLibrary): Promise<Owner> {
    if (projectFilesId !== undefined) {
      return { projectPath: await this.#resolveProjectPath(projectFilesId), projectId: projectFilesId }
    }
    if (sessionId === undefined) throw new Error('Falta el alcance de la biblioteca documental')
    const { projectPath, projectId } = this.#needs.getSession(sessionId)
    // Leaves the key out for null as well as for undefined.
    return { projectPath, ...(projectId != null && { projectId }) }
  }

  /** The library's folder where it is there already. It is never created. */
  async findRoot(library: DocumentLibrary): Promise<string | undefined> {
    try {
      const { path } = await this.resolveRoot(library)
      return requireFolder(path) ? path : undefined
    } catch (error) {
      // Just these two codes mean that there is no folder yet. Any other failure goes on to the
      // caller.
      const isAbsent =
        error instanceof DocumentServiceError && ['project_path_missing', 'docs_not_directory'].includes(error.code)
      if (isAbsent) return undefined
      throw error
    }
  }

  /** Finds where the artifacts of a folder lie. */
  locateArtifacts(projectPath: string): string {
    const docsDirectory = this.#needs.folders.docsDirectory(projectPath)
    return this.openRoot({ path: docsDirectory, holdsArtifacts: false }).locate(ARTIFACTS_DIRECTORY)
  }

  async linkFolder(projectId: string, folder: Omit<LinkedFolder, 'id'>): Promise<LinkedFolder> {
    // Resolves the project's own library first, so a project without a folder fails here and no
    // link is made.
    const { path } = await this.resolveRoot({ projectFilesId: projectId })
    return this.links.link(projectId, folder, path)
  }

  async #resolveProjectPath(projectId: string): Promise<string> {
    const answer = await this.#needs.readProject(projectId)
    if (!answer.ok) {
      const message = `No se pudo resolver el proyecto "${projectId}": ${answer.error}`
      // The error code becomes part of the key: `not_found` gives `project.error.not_found`.
      throw localizedError(message, `project.error.${answer.error}`)
    }
    const { repoPath } = answer.project
    // An empty path counts as none.
    if (repoPath) return repoPath
    const message = `El proyecto "${projectId}" no tiene carpeta raíz`
    throw new DocumentServiceError('project_path_missing', message, { key: 'documentFailures.noProjectFolder' })
  }

  #resolveFolderPath(folderPath: string): string {
    // Makes the path absolute and normal before the comparison, so "/work/app/../app/" matches an
    // open "/work/app". The match is exact: a folder inside an open one is refused.
    const path = resolve(folderPath)
    if (this.#needs.folders.list().some((folder) => folder.path === path)) return path
    const message = `La carpeta "${folderPath}" no está abierta en LoomDesk`
    throw localizedError(message, 'documentFailures.folderNotOpen', { path: folderPath })
  }
}
