import type { PathScope } from '@loomdesk/engine-core/access'
import { localizedError } from '@loomdesk/ipc'
import type { DocumentLibrary } from '@loomdesk/ipc/areas/documents'
import type { ModelOption } from '@loomdesk/ipc/areas/provider'
import type { ApprovalGate } from '../approvals/index.ts'
import { type ProviderStore, readAuxiliaryModel } from '../providers/index.ts'
import type { World } from '../world/index.ts'
import type { SessionManager, SessionRecord } from '../sessions/index.ts'
import { createDocumentFilter } from './documentAccess.ts'
import type { DocumentService } from './documentService.ts'
import type { FileDigests } from './hashFile.ts'
import { describeIndexes, indexLibrary } from './indexing/index.ts'

export interface DocumentIndexNeeds extends Pick<World, 'askOnce' | 'config' | 'log'> {
  approvals: Pick<ApprovalGate, 'buildProjectScope' | 'buildSessionScope'>
  providers: Pick<ProviderStore, 'findChosen' | 'listModelOptions'>
  sessions: {
    changes: Pick<SessionManager['changes'], 'charge'>
    creation: Pick<SessionManager['creation'], 'getDefaultModel'>
    store: { requireRecord(sessionId: string): DescribedSession }
  }
  service: DocumentService
  digests: FileDigests
}

type DescribedSession = Pick<SessionRecord, 'environmentId' | 'modelId' | 'projectId' | 'projectPath' | 'providerId'>

/** Has a model describe the documents of libraries, and tells agents what it has written. */
export class DocumentIndexes {
  readonly #needs: DocumentIndexNeeds
  readonly #stopping = new AbortController()
  /** The runs that are under way, by the library's folder. */
  readonly #running = new Map<string, ReturnType<typeof indexLibrary>>()

  constructor(needs: DocumentIndexNeeds) {
    this.#needs = needs
  }

  /** Describes the documents of a library. A second request meanwhile waits for the same run. */
  async build(named: DocumentLibrary): ReturnType<typeof indexLibrary> {
    const { service, digests } = this.#needs
    const library = await service.open(named)
    const { path } = library.root
    const scope = await this.#findScope(named)
    const run =
      this.#running.get(path) ??
      indexLibrary(library, {
        digests,
        mayRead: createDocumentFilter(library, scope),
        ask: (question) => this.#ask(named, question),
      }).finally(() => this.#running.delete(path))
    this.#running.set(path, run)
    return run
  }

  /** Names the model for a person who is about to have it asked. */
  nameModel(named: DocumentLibrary): string | null {
    const model = this.#findModel(named)
    const options = this.#needs.providers.listModelOptions({ includeHidden: true })
    const option = options.find(
      ({ providerId, modelId }) => providerId === model?.providerId && modelId === model.modelId,
    )
    return option?.label ?? model?.modelId ?? null
  }

  /** What the agent of a session reads at the beginning of a turn. */
  async describe(sessionId: string): Promise<string> {
    const { approvals, log, service, sessions } = this.#needs
    const { projectPath, projectId, environmentId } = sessions.store.requireRecord(sessionId)
    // The documents of another machine cannot be read from here.
    if (environmentId !== 'local') return ''
    const open = (owner: Parameters<DocumentService['locateOwn']>[0], id?: string) =>
      service.openRoot(service.locateOwn(owner, id))
    const own = open({ projectPath, projectId }, sessionId)
    return describeIndexes(
      [
        { scope: 'folder', library: open({ projectPath }) },
        { scope: projectId === undefined ? 'session' : 'project', library: own },
      ],
      {
        mayRead: (library, realPath) => createDocumentFilter(library, approvals.buildSessionScope(sessionId))(realPath),
        onFailure: (error) => log.warn({ err: error, sessionId }, 'An index of documents cannot be read'),
      },
    )
  }

  dispose(): void {
    this.#stopping.abort()
  }

  /** Finds what agents may read. They get the index with every request, so it holds nothing else. */
  async #findScope({ projectFilesId, sessionId, folderPath, projectId }: DocumentLibrary): Promise<PathScope> {
    const { approvals, service } = this.#needs
    if (projectFilesId === undefined && sessionId !== undefined) return approvals.buildSessionScope(sessionId)
    const owner = projectFilesId ?? projectId
    const projectPath =
      owner === undefined ? folderPath : (await service.resolveOwnerFolder({ projectFilesId: owner })).projectPath
    return approvals.buildProjectScope({ projectPath: projectPath ?? '' })!
  }

  async #ask(named: DocumentLibrary, question: { systemPrompt: string; userPrompt: string }): Promise<string> {
    const { askOnce, sessions } = this.#needs
    const model = this.#findModel(named)
    if (!model) throw localizedError('There is no model that could describe them.', 'documentFailures.noModel')
    const { text, use } = await askOnce({
      ...question,
      providerId: model.providerId,
      modelId: model.modelId,
      thinking: false,
      signal: this.#stopping.signal,
    })
    if (named.sessionId !== undefined) await sessions.changes.charge(named.sessionId, use)
    return text
  }

  /** The one for such work, else that of the session, else that of new ones. */
  #findModel({ sessionId }: DocumentLibrary): Pick<ModelOption, 'providerId' | 'modelId'> | undefined {
    const { config, providers, sessions } = this.#needs
    const { providerId = '', modelId = '' } = sessionId === undefined ? {} : sessions.store.requireRecord(sessionId)
    const ofSession = modelId ? providers.findChosen({ providerId, modelId }) : undefined
    return providers.findChosen(readAuxiliaryModel(config)) ?? ofSession ?? sessions.creation.getDefaultModel()
  }
}
