/*
 * Joins the document service to the channels that people use, the tools and rules of agents, and
 * the removal of sessions and projects. A request names a library, which the service opens;
 * reading and listing also watch its folder, so that later changes are broadcast. Writing goes
 * through one helper that reports the change of a session's documents. The service, the digests
 * and the watched folders are shared by all these ways in. The caller runs `start` for the cleanup
 * of temporary files and `dispose` to end listeners, indexes and watches.
 */
import { existsSync, lstatSync, readdirSync } from 'node:fs'
import {
  documentChannels,
  type DocumentEntry,
  type DocumentLibrary,
  documentRules,
  type DocumentsChange,
} from '@loomdesk/ipc/areas/documents'
import type { Project } from '@loomdesk/ipc/areas/project'
import { moveToTrash } from '../files/index.ts'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule, SessionRecord } from '../sessions/index.ts'
import { revealPath } from '../system/index.ts'
import { ShownFolders } from '../watch/index.ts'
import { type DocumentIndexNeeds, DocumentIndexes } from './documentIndexes.ts'
import { DocumentService, type DocumentServiceNeeds } from './documentService.ts'
import { createDocumentTools, type DocumentToolNeeds } from './documentTools.ts'
import { FileDigests } from './hashFile.ts'
import type { ListedDocument } from './listDocuments.ts'
import type { OpenLibrary } from './openLibrary.ts'
import { readBytes, readSheets, readWordPage } from './shownDocuments.ts'
import { startTemporaryCleanup } from './temporaryFiles.ts'
import { transformImage } from './transformImage.ts'
import { writeSpreadsheet } from './writeSpreadsheet.ts'

/**
 * The parts picked from other modules keep their types in step with what the service and the
 * indexes ask for.
 */
interface Needs
  extends
    ServiceBase,
    Pick<DocumentServiceNeeds, 'folders'>,
    Pick<DocumentIndexNeeds, 'approvals' | 'askOnce' | 'providers'> {
  projects: {
    readProject: DocumentServiceNeeds['readProject']
    /** What is known of a project without asking anybody. */
    findCopy(projectId: string): Pick<Project, 'repoPath'> | undefined
  }
  sessions: Pick<SessionManager, 'resolveFolder'> & DocumentIndexNeeds['sessions']
  /** Puts files where the person can get them back. */
  moveToTrash?: DocumentServiceNeeds['moveToTrash']
  /** A person, and no agent, has changed documents of the session. */
  onPersonChange?: (sessionId: string) => void
}

/** Opens the documents of folders, projects and sessions, which people and agents share. */
export function openDocuments({ projects, ...base }: Needs) {
  // `projects` is held apart from `base`, so spreading `base` below does not hand it on. The
  // service and the tools each get just the one function they need.
  const { approvals, broadcast, log, sessions } = base
  const announce = (payload: DocumentsChange) => broadcast({ kind: 'documents-changed', payload })
  // A change without a known place comes without a path, and the event then lacks the field
  // instead of carrying an undefined one.
  const shown = new ShownFolders<DocumentLibrary>((library, path) => announce({ ...library, ...(path && { path }) }))
  // One instance serves both the indexes and the tools of agents.
  const digests = new FileDigests()
  const getSession: DocumentServiceNeeds['getSession'] = (sessionId) => {
    // The result is dropped. The call stands first so that an error from it reaches the caller
    // before the record is read.
    sessions.resolveFolder(sessionId)
    return sessions.store.requireRecord(sessionId)
  }
  // Order counts in this object: a `moveToTrash` in `base` replaces the default above it, while
  // the fields below the spread win over `base`.
  const service = new DocumentService({
    moveToTrash,
    ...base,
    // Links a change made through the service to the watched folders, which announce it under the
    // name of the library.
    onChange: (realPath) => shown.note(realPath),
    getSession,
    readProject: (projectId) => projects.readProject(projectId),
  })
  const indexes = new DocumentIndexes({ ...base, service, digests })

  /** Opens a library for people, who are then told of changes. */
  async function show(request: DocumentLibrary): Promise<OpenLibrary> {
    // Opening comes first, so a library that cannot be opened is never watched. The watch gets the
    // reduced name, since that is what its events will carry.
    const library = await service.open(request)
    shown.watch(nameLibrary(request), library.root.path)
    return library
  }

  // Runs a change made by a person. It opens the library without watching it, unlike `show`.
  async function change<Result>(
    request: DocumentLibrary,
    work: (library: OpenLibrary) => Promise<Result> | Result,
  ): Promise<Result> {
    // If the work throws, the lines below are skipped, and no change is reported for the session.
    const result = await work(await service.open(request))
    // The reduced name decides, not the raw request: with both `projectFilesId` and `sessionId`
    // given, the project's files count and no session is told.
    const { sessionId } = nameLibrary(request)
    if (sessionId !== undefined) base.onPersonChange?.(sessionId)
    return result
  }

  /** The documents that nobody else has. Those of a project stay when a session in it goes. */
  const locateOwned = (
    id: string,
    { environmentId, projectId, projectPath }: Pick<SessionRecord, 'environmentId' | 'projectId' | 'projectPath'>,
  ): string[] => (environmentId === 'local' && !projectId ? [service.locateOwn({ projectPath }, id).path] : [])

  const channels = serve(documentChannels, {
    'documents:areOwned': ({ sessionIds }) =>
      sessionIds
        .flatMap((sessionId) => locateOwned(sessionId, sessions.store.requireRecord(sessionId)))
        .some((folder) => existsSync(folder) && readdirSync(folder).length > 0),
    // The handlers take out their own fields, and what remains in `request` names the library.
    async 'documents:list'({ path, ...request }) {
      const library = await show(request)
      const listed = await library.list(path)
      // The listing holds real paths, which are stripped before it leaves through the channel.
      return listed.map(toEntry)
    },
    async 'documents:read'({ path, beginning, known, ...request }) {
      const library = await show(request)
      return library.read(path, { beginning, known })
    },
    async 'documents:readBinary'({ path, ...request }) {
      const library = await show(request)
      return readBytes(library, path)
    },
    async 'documents:readSpreadsheet'({ path, ...request }) {
      const library = await show(request)
      return readSheets(library, path)
    },
    async 'documents:readWord'({ path, ...request }) {
      const library = await show(request)
      return readWordPage(library, path)
    },
    async 'documents:reveal'({ path, ...request }) {
      // Showing a file in the system's file manager needs no events, so the library is opened
      // without a watch.
      const library = await service.open(request)
      await revealPath(library.locate(path))
    },
    'documents:write': ({ path, content, encoding, expectedDigest, ...request }) =>
      change(request, (library) => library.write(path, content, { encoding, expectedDigest })),
    'documents:writeSpreadsheet': ({ path, sheets, expectedDigest, ...request }) =>
      change(request, (library) => writeSpreadsheet(library, path, sheets, { expectedDigest })),
    'documents:image': ({ inputPath, outputPath, crop, resize, rotate, ...request }) =>
      change(request, (library) => transformImage(library, { inputPath, outputPath, crop, resize, rotate })),
    'documents:import': ({ path, sourcePath, ...request }) =>
      change(request, (library) => library.importFile(sourcePath, path)),
    'documents:createFolder': ({ path, ...request }) => change(request, (library) => library.createFolder(path)),
    'documents:move': ({ fromPath, toPath, ...request }) =>
      change(request, (library) => library.move(fromPath, toPath)),
    'documents:delete': ({ path, recursive, ...request }) =>
      change(request, (library) => library.remove(path, recursive)),
    'documents:index': (library) => indexes.build(library),
    'documents:indexModel': (library) => indexes.nameModel(library),
    'documents:linkedFolders': ({ projectId }) => service.links.list(projectId),
    async 'documents:linkFolder'({ projectId, ...folder }) {
      const linked = await service.linkFolder(projectId, folder)
      // Announced only once the link exists. If linking fails, the error goes to the caller and no
      // event is sent.
      announce({ projectFilesId: projectId, linksChanged: true })
      return linked
    },
    async 'documents:unlinkFolder'({ projectId, linkedFolderId }) {
      await service.links.unlink(projectId, linkedFolderId)
      // The watch ends after the link is gone and before the event goes out, so those who react to
      // the event find both done.
      shown.close((library) => library.linkedFolderId === linkedFolderId)
      announce({ projectFilesId: projectId, linkedFolderId, linksChanged: true })
    },
  })

  const toolNeeds: DocumentToolNeeds = {
    ...base,
    service,
    digests,
    getSession,
    // Uses what is already known of the project, whereas the service reads it through
    // `readProject`. A null path becomes undefined as well.
    findProjectPath: (projectId) => projects.findCopy(projectId)?.repoPath ?? undefined,
    buildSessionScope: (sessionId) => approvals.buildSessionScope(sessionId),
  }
  const trash = base.moveToTrash ?? moveToTrash
  const sessionModule: SessionModule = {
    removal: {
      name: 'documents',
      // Gives at most one folder, and none for a session whose environment is not "local". The
      // folder need not exist; `remove` sorts that out.
      listTargets: (session) => locateOwned(session.id, session),
      async remove(folders) {
        // A person who has set a link there keeps the documents elsewhere, perhaps with others.
        const own = folders.filter((folder) => lstatSync(folder, { throwIfNoEntry: false })?.isDirectory())
        // What stays harms nobody, and a system without a trash would keep the session from ever being deleted.
        await trash(own).catch((error: unknown) => {
          log.warn({ err: error, folders }, 'The documents of a deleted session stay where they are')
        })
      },
    },
    tools: (sessionId) => createDocumentTools(toolNeeds, sessionId),
    extensions: (sessionId) => [
      {
        name: 'documents',
        // `content` is a function, so the description is made when the rule is asked for and not
        // fixed at setup.
        setup: (api) => api.registerRule({ id: 'documents:index', content: () => indexes.describe(sessionId) }),
      },
    ],
  }
  // A person may have chosen another place for the documents of a folder.
  const stopListening = base.onEvent(({ kind }) => {
    // No path is passed, because the event does not tell which document is concerned.
    if (kind === 'folders-updated') shown.note()
  })
  // Stays undefined until `start` has run, so `dispose` also works on documents that were never
  // started.
  let stopCleanup: (() => void) | undefined
  return {
    service,
    sessionModule,
    settings: [documentRules],
    channels,
    projectRemoval: {
      name: 'linked folders',
      async remove(projectId: string) {
        // A watched library may be named by `projectFilesId` or by `projectId`, never by both, so
        // each has to be compared. The watches close before the links are cleared.
        shown.close((library) => library.projectFilesId === projectId || library.projectId === projectId)
        await service.links.clear(projectId)
      },
    },
    start() {
      stopCleanup = startTemporaryCleanup(base)
    },
    dispose() {
      // Listening stops first, so no folder event can reach `shown` once it is closed.
      stopListening()
      stopCleanup?.()
      indexes.dispose()
      shown.close()
    },
  }
}

/** Removes where links lead, which nobody outside needs to know. */
function toEntry(listed: ListedDocument): DocumentEntry {
  // Taking `realPath` out by name lets new fields of a listing pass through. A new field that must
  // stay inside has to be taken out here too.
  const { realPath: _, children, ...entry } = listed
  // The same is done at every depth, or nested entries would keep their real paths. An empty
  // folder keeps its empty `children`, while an entry without the field gets none.
  return { ...entry, ...(children && { children: children.map(toEntry) }) }
}

/** The fields that count, as the event has them. */
function nameLibrary(library: DocumentLibrary): DocumentLibrary {
  // Several fields may be set, and the first in this order wins: `projectFilesId`, `sessionId`,
  // `folderPath`, `projectId`. A request with session "s" and project "p" is named by "s" alone.
  const { projectFilesId, linkedFolderId, sessionId, folderPath, projectId } = library
  // `linkedFolderId` counts only together with `projectFilesId`, and is left out when undefined.
  if (projectFilesId !== undefined) return { projectFilesId, ...(linkedFolderId !== undefined && { linkedFolderId }) }
  if (sessionId !== undefined) return { sessionId }
  return folderPath === undefined ? { projectId } : { folderPath }
}
