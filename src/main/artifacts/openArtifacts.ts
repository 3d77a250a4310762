/*
 * Puts together the stores, the renderer, the agent tools and the window's channels for artifacts
 * and designs, and returns them with the hooks for sessions, projects and shutdown. Requests name
 * a session or a project, and view turns that into a folder on which the library works. People
 * come in through the channels and agents through the session module, and both use the same store
 * objects, so a change by one reaches the other. Changes are broadcast by the stores' callbacks
 * and by a watcher on the folders that have been shown.
 */
import { dirname, join } from 'node:path'
import {
  artifactChannels,
  type ArtifactScope,
  documentCategories,
  type PanelTarget,
} from '@loomdesk/ipc/areas/artifacts'
import type { ApprovalGate } from '../approvals/index.ts'
import { ensureGitignored, saveScreenshot } from '../browser/index.ts'
import { type DocumentService, DocumentServiceError, type OpenLibrary, readBytes } from '../documents/index.ts'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { moveToTrash } from '../files/index.ts'
import type { FolderStore } from '../folders/index.ts'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { resolveAgentFolder, type SessionModule } from '../sessions/index.ts'
import { revealPath } from '../system/index.ts'
import { ShownFolders } from '../watch/index.ts'
import { AgentFiles } from './agentFiles.ts'
import { ArtifactLibrary, type OwnerFilter } from './artifactLibrary.ts'
import { createArtifactTool } from './artifactTool.ts'
import { type ArtifactView, designContextOf } from './artifactViews.ts'
import { ArtifactCategoryStore } from './categoryStore.ts'
import { createCategoryTool } from './categoryTool.ts'
import { type DesignContext, designScopesForContext } from './designScopes.ts'
import { DesignStore } from './designStore.ts'
import { createDesignTool } from './designTool.ts'
import { ExternalFileRegistry, serveExternalFiles } from './externalFiles.ts'
import { HtmlRenderer } from './htmlRenderer.ts'
import { introduceLibrary } from './introduceLibrary.ts'
import { findProtectedStore, type ProtectedStore } from './protectedStores.ts'

/**
 * Narrow picks of the services, which show how little of each is used here. The trash and the
 * renderer can be replaced from outside.
 */
interface Needs extends ServiceBase {
  documents: Pick<DocumentService, 'locateArtifacts' | 'open' | 'openRoot' | 'resolveOwnerFolder'>
  folders: Pick<FolderStore, 'docsDirectory' | 'list'>
  sessions: {
    resolveFolder(sessionId: string): string
    store: { get(sessionId: string): Pick<SessionSummary, 'environmentId'> | null }
  }
  approvals: Pick<ApprovalGate, 'approve' | 'buildSessionScope' | 'findCopy'>
  /** Puts files where the person can get them back. */
  moveToTrash?: (paths: readonly string[]) => Promise<void>
  /** Makes files of pages. Without one, a browser does when it is first needed. */
  renderer?: Pick<HtmlRenderer, 'renderHtmlToPdf' | 'captureHtml' | 'dispose'>
  /** A person, and no agent, has changed artifacts of the session. */
  onPersonChange?: (sessionId: string) => void
}

/** Opens the artifacts and the designs, which people and agents share. */
export function openArtifacts(needs: Needs) {
  const { approvals, broadcast, dataDir, documents, folders, log, sessions } = needs
  const trash = needs.moveToTrash ?? moveToTrash
  const renderer = needs.renderer ?? new HtmlRenderer({ crashDumpsDir: join(dataDir, 'crash-dumps') })
  const tellOfArtifacts = (artifactId?: string) =>
    broadcast({ kind: 'artifacts-changed', payload: artifactId === undefined ? {} : { artifactId } })
  // The trash function has to come after the spread, which would otherwise leave moveToTrash
  // undefined when the caller gave none.
  const base = {
    ...needs,
    moveToTrash: trash,
    locateFolder: (projectPath: string) => documents.locateArtifacts(projectPath),
  }
  const designs = new DesignStore({
    ...base,
    onChange: (designId) => broadcast({ kind: 'designs-changed', payload: { designId } }),
  })
  // A change of categories is announced as a change of artifacts without an id, so windows have
  // one event to listen to for both. The wrapper keeps arguments of the callback from being taken
  // for an artifact id.
  const categories = new ArtifactCategoryStore({ ...base, onChange: () => tellOfArtifacts() })
  const library = new ArtifactLibrary({
    ...base,
    designs,
    categories,
    renderPdf: (html) => renderer.renderHtmlToPdf(html),
    sessionExists: (sessionId) => sessions.store.get(sessionId) !== null,
    onChange: tellOfArtifacts,
  })
  const externalFiles = new ExternalFileRegistry()
  // Other programs change them, too, such as git and another process of this application.
  const shown = new ShownFolders<string>((folder) => {
    // The watcher knows the folder but not which design or artifact changed, so both events go out
    // without an id. The folder serves as its own key, which is why it can be compared here.
    if (folder === designs.directory) broadcast({ kind: 'designs-changed', payload: {} })
    else tellOfArtifacts()
  })

  // A project wins when both are named, and naming neither is an error. A session without a
  // project gets null as its projectId, so later code has one value to test for.
  async function view({ sessionId, projectId }: ArtifactScope): Promise<ArtifactView> {
    if (projectId !== undefined) {
      const { projectPath } = await documents.resolveOwnerFolder({ projectFilesId: projectId })
      return { kind: 'project', projectPath, projectId }
    }
    if (sessionId === undefined) throw new Error('A session or a project has to be named.')
    const { projectPath, projectId: own = null } = await documents.resolveOwnerFolder({ sessionId })
    return { kind: 'session', projectPath, sessionId, projectId: own }
  }

  /** Opens a view for people, who are then told of changes. */
  async function show(scope: ArtifactScope): Promise<ArtifactView> {
    const seen = await view(scope)
    const folder = library.directory(seen.projectPath)
    shown.watch(folder, folder)
    return seen
  }

  // Wraps what a person does to artifacts. The session is told after the work has succeeded, so a
  // failed change is not announced. A project view has no single session to tell.
  async function change<Result>(scope: ArtifactScope, work: (seen: ArtifactView) => Promise<Result>): Promise<Result> {
    const seen = await view(scope)
    const result = await work(seen)
    if (seen.kind === 'session') needs.onPersonChange?.(seen.sessionId)
    return result
  }

  /** What the tools and the instructions of agents need, too. */
  const services = {
    library,
    designs,
    categories,
    externalFiles,
    view,
    /** Finds a view. Nothing where there is no folder on this computer. */
    async viewIfFolder(scope: ArtifactScope): Promise<ArtifactView | undefined> {
      // Just the missing folder is turned into undefined. Any other failure is thrown on, so that
      // a broken store is not mistaken for an empty one.
      return view(scope).catch((error: unknown) => {
        if (error instanceof DocumentServiceError && error.code === 'project_path_missing') return undefined
        throw error
      })
    },
    async designContext(scope: ArtifactScope): Promise<DesignContext> {
      return designContextOf(await view(scope))
    },
    async effectiveDesignFor(sessionId: string) {
      // The view is found anew, so the answer follows the session when its folder or project
      // changes. The result can be empty when no design is the default.
      return designs.effectiveFor(designContextOf(await view({ sessionId })))
    },
    /** The path by which the session's documents have a file, if they do. */
    async findDocument(sessionId: string, realPath: string): Promise<string | undefined> {
      // Opens the session's documents for each question and asks them for the name, so a file
      // outside them gives undefined.
      return (await documents.open({ sessionId })).findName(realPath)
    },
    protectedStoreOf: (realPath: string): ProtectedStore | undefined =>
      findProtectedStore(realPath, { designsDirectory: designs.directory, folders }),
    renderHtmlToPdf: (html: string) => renderer.renderHtmlToPdf(html),
    captureHtml: (html: string, size: { width: number; height: number }) => renderer.captureHtml(html, size),
    /** Shows something beside the conversation. A session that is out of sight keeps it until the person comes back. */
    openInPanel: (sessionId: string, target: PanelTarget) =>
      broadcast({ kind: 'artifacts-open-in-panel', sessionId, payload: { target } }),
  }

  // The library settles the path from the view and the artifact first. A root is then opened on
  // the folder of that file, marked as not holding artifacts, so that an export is read like an
  // ordinary document.
  async function openExport(
    scope: ArtifactScope,
    artifactId: string,
    fileName: string,
  ): Promise<[library: OpenLibrary, name: string]> {
    const path = await library.exportPath(await view(scope), artifactId, fileName)
    return [documents.openRoot({ path: dirname(path), holdsArtifacts: false }), fileName]
  }

  // The helper chosen says what else a call does. With show, the folder is watched from then on,
  // as the window displays it. With change, onPersonChange is called for a session. A plain view
  // does neither, as for a PDF export. The remaining fields of a request form the scope, so other
  // fields have to be taken out by name first.
  const channels = serve(artifactChannels, {
    'artifacts:list': async (scope) => library.list(await show(scope)),
    'artifacts:listFolder': async (scope) => library.listFolder(await show(scope)),
    'artifacts:compose': async ({ artifactId, appearance, ...scope }) =>
      library.compose(await show(scope), artifactId, appearance),
    'artifacts:update': ({ artifactId, title, content, expectedDigest, ...scope }) =>
      change(scope, (seen) => library.update(seen, artifactId, { title, content }, expectedDigest)),
    'artifacts:setOwner': ({ artifactId, owner, expectedDigest, ...scope }) =>
      change(scope, (seen) => library.setOwner(seen, artifactId, owner, expectedDigest)),
    'artifacts:setCategory': ({ artifactId, categoryId, expectedDigest, ...scope }) =>
      change(scope, (seen) => library.setCategory(seen, artifactId, categoryId, { expectedDigest })),
    'artifacts:applyDesign': ({ artifactId, designId, color, expectedDigest, ...scope }) =>
      change(scope, (seen) => library.applyDesign(seen, artifactId, { designId, color }, expectedDigest)),
    'artifacts:saveFormat': async ({ artifactId, name, scope: kind, ...scope }) =>
      library.saveFromArtifact(await view(scope), artifactId, name, kind),
    'artifacts:exportPdf': async ({ artifactId, expectedDigest, ...scope }) =>
      library.exportPdf(await view(scope), artifactId, expectedDigest),
    'artifacts:delete': ({ artifactId, expectedDigest, ...scope }) =>
      change(scope, (seen) => library.delete(seen, artifactId, expectedDigest)),
    // Counts what sessions and projects own, and leaves out what has no folder here. A session
    // that the store does not know counts as local. Take three sessions, one remote and one with a
    // missing folder, and one project: two sessions pass the first filter, three scopes are looked
    // up, one gives undefined, and two filters reach countOwned.
    async 'artifacts:countOwned'({ sessionIds, projectIds }) {
      // Sessions of other machines have none here.
      const own = sessionIds.filter((id) => (sessions.store.get(id)?.environmentId ?? 'local') === 'local')
      const scopes = [...own.map((sessionId) => ({ sessionId })), ...projectIds.map((projectId) => ({ projectId }))]
      const views = await Promise.all(scopes.map((scope) => services.viewIfFolder(scope)))
      // The flatMap drops the views that were not found, since an empty array adds nothing.
      const filters = views.flatMap((found) => found ?? []).map(ownerFilter)
      return { count: await library.countOwned(filters) }
    },
    'artifacts:readExport': async ({ artifactId, fileName, ...scope }) => {
      const [exports, name] = await openExport(scope, artifactId, fileName)
      return exports.read(name)
    },
    'artifacts:readExportBinary': async ({ artifactId, fileName, ...scope }) =>
      readBytes(...(await openExport(scope, artifactId, fileName))),
    'artifacts:revealExport': async ({ artifactId, fileName, ...scope }) =>
      revealPath(await library.exportPath(await view(scope), artifactId, fileName)),

    'categories:create': async ({ name, ...scope }) => categories.create((await view(scope)).projectPath, name),
    'categories:rename': async ({ categoryId, name, ...scope }) =>
      categories.rename((await view(scope)).projectPath, categoryId, name),
    'categories:reorder': async ({ categoryIds, ...scope }) =>
      categories.reorder((await view(scope)).projectPath, categoryIds),
    'categories:delete': async ({ categoryId, ...scope }) => library.deleteCategory(await view(scope), categoryId),

    // Works without a place, too: if neither a session nor a project is named, no context is
    // looked up, effectiveId is null and contextScopes is empty, while all readable designs are
    // still listed.
    async 'designs:list'(scope) {
      shown.watch(designs.directory, designs.directory)
      const isNamed = scope.sessionId !== undefined || scope.projectId !== undefined
      const context = isNamed ? await services.designContext(scope) : undefined
      const { items, invalid } = await designs.list()
      // Unlike the agent's list, this one is not narrowed to the designs that apply here;
      // contextScopes lets the window tell which scopes the place offers.
      return {
        designs: items,
        effectiveId: (context && (await designs.effectiveFor(context))?.id) ?? null,
        contextScopes: context ? designScopesForContext(context) : [],
        color: designs.preferences().color ?? null,
        invalid,
      }
    },
    'designs:preference': (preference) => designs.setPreference(preference),
    'designs:copy': ({ designId, name, color }) => designs.copy(designId, name, color),
    'designs:compose': async ({ sessionId, designId, artifactId }) =>
      library.previewDesign(
        designId,
        artifactId === undefined ? undefined : { view: await view({ sessionId }), artifactId },
      ),
    'designs:setScope': ({ designId, scope, expectedDigest }) => designs.setScope(designId, scope, { expectedDigest }),
    'designs:setDefault': ({ designId, isDefault, expectedDigest }) =>
      designs.setDefault(designId, isDefault, expectedDigest),
    'designs:delete': ({ designId, expectedDigest }) => designs.delete(designId, expectedDigest),
  })

  // One object for the three tools of every session. It holds nothing of a session, so the id is
  // passed to each function.
  const toolNeeds = {
    approvals,
    services,
    files: new AgentFiles({
      findFolder: (sessionId) => resolveAgentFolder({ approvals, sessions }, sessionId),
      buildSessionScope: (sessionId) => approvals.buildSessionScope(sessionId),
    }),
    // The picture goes into the folder of the session, where its agent works. The key uses the
    // first eight characters of the design's id, so "abcdefghij" gives "design-abcdefgh", and ids
    // with the same beginning share a key.
    savePreview(sessionId: string, designId: string, png: Uint8Array) {
      const workspaceRoot = sessions.resolveFolder(sessionId)
      const pngBase64 = Buffer.from(png).toString('base64')
      const agentKey = `design-${designId.slice(0, 8)}`
      const path = saveScreenshot({ workspaceRoot, chatId: sessionId, agentKey, pngBase64 })
      ensureGitignored(workspaceRoot)
      return path
    },
  }

  const sessionModule: SessionModule = {
    tools: (sessionId) => ({
      identity: 'artifacts',
      category: 'workspace',
      permissions: ['workspace.read', 'workspace.write'],
      tools: [
        createArtifactTool(toolNeeds, sessionId),
        createDesignTool(toolNeeds, sessionId),
        createCategoryTool(toolNeeds, sessionId),
      ],
    }),
    extensions: (sessionId) => [
      {
        name: 'artifacts',
        // Asks for exactly "local", so a session that the store does not know gets no
        // introduction, whereas artifacts:countOwned treats such a session as local.
        async setup(api) {
          // On another machine there is no library.
          if (sessions.store.get(sessionId)?.environmentId !== 'local') return
          const content = await introduceLibrary({
            findDesign: () => services.effectiveDesignFor(sessionId),
            // A missing folder gives an empty list and not a failure, so the agent is not told of
            // categories that could not be read.
            async listCategories() {
              const seen = await services.viewIfFolder({ sessionId })
              return seen ? categories.list(seen.projectPath) : []
            },
            onFailure: (error, what) => log.warn({ err: error, sessionId }, `An agent does not hear of the ${what}`),
          })
          // It stays as it is for as long as the engine holds the session, or each change would cost the provider's cache.
          api.registerRule({ id: 'artifacts:library', content })
        },
      },
    ],
    // Other reasons for closing leave the registry as it is, so the ids and consents still hold
    // when the session is opened again.
    close(sessionId, reason) {
      if (reason === 'deleted') externalFiles.forgetSession(sessionId)
    },
    removal: {
      name: 'artifacts',
      // A target is a plain string that holds both the folder and the id, so remove needs no
      // lookup of the session. JSON keeps the two apart whatever characters the path has. The
      // order has to match the one that remove reads: folder first, then id. Sessions on other
      // machines give no targets.
      listTargets: ({ id, environmentId, projectPath }) =>
        environmentId === 'local' ? [JSON.stringify([projectPath, id])] : [],
      async remove(targets) {
        // One after the other, with a catch for each, so a failure is logged and the next target
        // still gets its turn.
        for (const target of targets) {
          const [projectPath, sessionId] = JSON.parse(target) as [string, string]
          // What stays can still be deleted by hand, and a system without a trash must not keep the session.
          await library.trashOwnedBy({ kind: 'session', projectPath, sessionId }).catch((error: unknown) => {
            log.warn({ err: error, projectPath, sessionId }, 'The artifacts of a deleted session stay where they are')
          })
        }
      },
    },
  }

  // The services are returned as well, so that other modules work on these very stores and this
  // registry and not on second copies.
  return {
    services,
    sessionModule,
    settings: [documentCategories],
    channels: {
      ...channels,
      ...serveExternalFiles({
        files: externalFiles,
        documents,
        buildSessionScope: (sessionId) => approvals.buildSessionScope(sessionId),
        findProtectedStore: services.protectedStoreOf,
      }),
    },
    /** Moves the artifacts of a deleted project to the trash, after its sessions. */
    trashOfProject: (projectId: string, projectPath: string) =>
      library.trashOwnedBy({ kind: 'project', projectPath, projectId, sessions: 'gone' }),
    // Watching stops first, so no more folder events are broadcast while the renderer shuts down.
    // The promise is the renderer's, and a caller has to await it to know that the renderer is
    // done. A renderer that was passed in is disposed of here, too.
    dispose() {
      shown.close()
      return renderer.dispose()
    },
  }
}

export type ArtifactServices = ReturnType<typeof openArtifacts>['services']

/**
 * For counting, a project takes in the artifacts of all its sessions. That differs from
 * trashOfProject, which passes "gone" because the sessions have been removed before it.
 */
function ownerFilter(view: ArtifactView): OwnerFilter {
  const { projectPath } = view
  return view.kind === 'session'
    ? { kind: 'session', projectPath, sessionId: view.sessionId }
    : { kind: 'project', projectPath, projectId: view.projectId, sessions: 'all' }
}
