import { randomUUID } from 'node:crypto'
import { formatError } from '@loomdesk/engine-shared'
import type { SessionMode } from '@loomdesk/ipc'
import type { FlowboardDiagram, FlowboardList, ProjectFlowboard } from '@loomdesk/ipc/areas/flowboard'
import { language } from '@loomdesk/ipc/areas/system'
import { z } from 'zod'
import { ProjectDeletionJournals } from '../projects/index.ts'
import type { ServiceBase } from '../service/index.ts'
import {
  cleanupClaimSchema,
  isAbandoned,
  readSessionDeletionJournal,
  type SessionManager,
  type SessionModule,
} from '../sessions/index.ts'
import { finishEarlierDeletions } from './earlierDeletions.ts'
import type { FlowboardChange, FlowboardStore } from './flowboardStore.ts'

interface Needs extends Pick<ServiceBase, 'broadcast' | 'config' | 'dataDir' | 'log'> {
  store: FlowboardStore
  sessions: Pick<SessionManager, 'changes' | 'creation' | 'endings' | 'engine' | 'store'>
}

/** Where and how the conversation of a board works. Its folder is the project's. */
interface ConversationPlace {
  projectPath: string
  environmentId: string
  mode?: SessionMode
  providerId?: string
  modelId?: string
}

interface NewFlowboard extends ConversationPlace {
  projectId: string
  title: string
  /** What the conversation begins with. */
  summary: string
}

/** What other versions note at a conversation that lacks its first message. */
const PendingMessageSchema = z.object({
  flowboardSeeded: z.literal(false),
  flowboardRequestSummary: z.string().min(1).optional(),
  flowboardSeedClaim: cleanupClaimSchema.optional(),
})

/** Keeps each board together with its conversation, which has the same id and title. */
export class FlowboardSessions {
  readonly #needs: Needs
  readonly #projectDeletions: ProjectDeletionJournals
  /** Boards that are about to get the conversation that somebody has chosen for them. */
  readonly #beingCreated = new Set<string>()

  constructor(needs: Needs) {
    this.#needs = needs
    this.#projectDeletions = new ProjectDeletionJournals(needs.dataDir)
  }

  /** The board's part in the life of its conversation. */
  createSessionModule(): SessionModule {
    return {
      recover: () => this.#writeFirstMessages(),
      extensions: (sessionId) => {
        if (this.#needs.sessions.store.rawRecord(sessionId)?.role !== 'flowboard') return []
        const content = describeOwnBoard(sessionId)
        return [{ name: 'flowboards', setup: (api) => api.registerRule({ id: 'flowboards:own', content }) }]
      },
      removal: {
        name: 'flowboard',
        listTargets: ({ id, role, projectId }) =>
          role === 'flowboard' && projectId !== undefined ? [projectId, id] : [],
        remove: ([projectId = '', flowboardId = '']) => this.#deleteBoard(projectId, flowboardId),
      },
    }
  }

  /** Lists the boards of a project without those that are being deleted. */
  async list(projectId: string): Promise<FlowboardList> {
    const { flowboards, damaged } = await this.#needs.store.list(projectId)
    return {
      flowboards: flowboards.filter(({ id }) => !this.#isBeingDeleted(id)),
      damaged: damaged.filter(({ id }) => !this.#isBeingDeleted(id)),
    }
  }

  async get(projectId: string, flowboardId: string): Promise<ProjectFlowboard | undefined> {
    return this.#isBeingDeleted(flowboardId) ? undefined : this.#needs.store.get(projectId, flowboardId)
  }

  async create({ projectId, title, summary, ...place }: NewFlowboard): Promise<ProjectFlowboard> {
    if (title.trim() === '') throw new Error('A Flowboard requires a non-empty title.')
    if (summary.trim() === '') throw new Error('A Flowboard requires a non-empty request summary.')
    this.#projectDeletions.assertProjectNotDeleting(projectId)
    const { store, sessions } = this.#needs
    const flowboardId = randomUUID()
    this.#beingCreated.add(flowboardId)
    try {
      const flowboard = await store.create(projectId, title.trim(), {
        flowboardId,
        pendingSummary: summary,
        createConversation: (board) => this.#createConversation(projectId, flowboardId, place, board),
      })
      this.#announce(flowboard, 'created')
      return flowboard
    } catch (error) {
      // The board stays once its conversation exists.
      if (!sessions.store.rawRecord(flowboardId)) await this.#takeBack(projectId, flowboardId, error)
      throw error
    } finally {
      this.#beingCreated.delete(flowboardId)
    }
  }

  /**
   * Ends what a crash has left half-way: a board that was set aside goes, unless its conversation is still there, and one that has
   * no conversation gets it. Earlier versions had none.
   */
  async ensureConversations(projectId: string, findPlace: () => Promise<ConversationPlace | undefined>): Promise<void> {
    const { sessions, store } = this.#needs
    await store.recoverStagedDeletes(projectId, (id) => sessions.store.get(id) !== null)
    const { flowboards } = await this.list(projectId)
    for (const { id } of flowboards) {
      // The list of sessions was damaged, and what could be found of this one does not say whose it is.
      const isStray = (sessions.store.rawRecord(id)?.role ?? 'flowboard') !== 'flowboard'
      if (isStray) sessions.changes.update(id, ({ updatedAt }) => ({ role: 'flowboard', projectId, updatedAt }))
    }
    const lonely = flowboards.filter(({ id }) => !this.#beingCreated.has(id) && !sessions.store.get(id))
    const place = lonely.length > 0 && (await findPlace())
    if (!place) return
    for (const flowboard of lonely) {
      const { id } = flowboard
      await store.complete(projectId, id, (board) => this.#createConversation(projectId, id, place, board))
      this.#announce(flowboard, 'created')
    }
  }

  /** Changes the diagram for a person or an agent, see `FlowboardStore.change`, and tells the interfaces. */
  async change<Result>(
    projectId: string,
    flowboardId: string,
    { clientMutationId, ...change }: FlowboardChange & { clientMutationId?: string },
    edit: (diagram: FlowboardDiagram) => { diagram: FlowboardDiagram; result: Result },
  ) {
    this.#projectDeletions.assertProjectNotDeleting(projectId)
    if (this.#isBeingDeleted(flowboardId)) return undefined
    const changed = await this.#needs.store.change(projectId, flowboardId, change, edit)
    if (changed) this.#announce(changed.flowboard, 'diagram', clientMutationId)
    return changed
  }

  async rename(projectId: string, flowboardId: string, title: string): Promise<ProjectFlowboard | undefined> {
    this.#projectDeletions.assertProjectNotDeleting(projectId)
    const { store, sessions } = this.#needs
    const before = await this.get(projectId, flowboardId)
    const renamed = before && (await store.rename(projectId, flowboardId, title))
    if (!renamed) return undefined
    try {
      if (sessions.store.get(flowboardId)) sessions.changes.rename(flowboardId, title)
    } catch (error) {
      await store.rename(projectId, flowboardId, before.title)
      throw error
    }
    this.#announce(renamed, 'metadata')
    return renamed
  }

  /** Deletes the conversation, then the board. A deletion that is interrupted is finished by the next start. */
  async delete(projectId: string, flowboardId: string): Promise<void> {
    const { endings, store } = this.#needs.sessions
    const { role, projectId: owner } = store.get(flowboardId) ? store.requireRecord(flowboardId) : {}
    if (role !== undefined && (role !== 'flowboard' || owner !== projectId)) {
      throw new Error(`Session ${flowboardId} is not this project's canonical Flowboard session.`)
    }
    if (role === undefined && !this.#isBeingDeleted(flowboardId)) await this.#deleteBoard(projectId, flowboardId)
    else await endings.deleteSession(flowboardId)
  }

  /** Gives the board the title that a person has given to its conversation. */
  async followTitle(flowboardId: string): Promise<void> {
    const { sessions, store } = this.#needs
    const { role, projectId, title } = sessions.store.rawRecord(flowboardId) ?? {}
    if (role !== 'flowboard' || projectId === undefined || title === undefined) return
    const flowboard = await this.get(projectId, flowboardId)
    if (!flowboard || flowboard.title === title) return
    await store.rename(projectId, flowboardId, title)
    this.#announce(flowboard, 'metadata')
  }

  /** Finishes what other versions have begun to delete. */
  finishEarlierDeletions(): Promise<void> {
    const deleteBoard = (projectId: string, flowboardId: string) => this.#deleteBoard(projectId, flowboardId)
    return finishEarlierDeletions({ ...this.#needs, deleteBoard })
  }

  /**
   * Gives the conversations the titles of their boards, as a crash may have come between the two. Left out are those whose
   * title has changed since the start: their boards follow them.
   */
  async adoptTitles(isFollowed: (flowboardId: string) => boolean): Promise<void> {
    const { sessions, store, log } = this.#needs
    for (const { id, role, projectId } of sessions.store.records()) {
      if (role !== 'flowboard' || projectId === undefined) continue
      try {
        const flowboard = await store.getSummary(projectId, id)
        sessions.changes.update(id, ({ title, updatedAt }) =>
          flowboard && flowboard.title !== title && !isFollowed(id)
            ? { title: flowboard.title, titleIsDefault: false, updatedAt }
            : undefined,
        )
      } catch (error) {
        log.error({ err: error, sessionId: id }, 'A conversation could not take the title of its flowboard')
      }
    }
  }

  async #createConversation(
    projectId: string,
    flowboardId: string,
    place: ConversationPlace,
    { title, pendingSummary }: { title: string; pendingSummary?: string },
  ): Promise<void> {
    const { creation, engine, store } = this.#needs.sessions
    store.refreshSessionsFromDisk()
    // Another process may have been faster, and somebody may have written there already.
    if (store.rawRecord(flowboardId)) return
    const draft = creation.draft({ ...place, kind: 'session', sessionId: flowboardId, projectId, title })
    const content = pendingSummary ?? this.#describeLegacyBoard(title)
    await engine.engine.replaceMessages(flowboardId, [{ id: randomUUID(), role: 'user', content }])
    const metadata = { createdBy: 'flowboard', flowboardSeeded: true }
    creation.add({ ...draft, role: 'flowboard', metadata })
  }

  /**
   * Writes the first messages that are missing. Other versions write them after the conversation, and may have been
   * interrupted before that.
   */
  async #writeFirstMessages(): Promise<void> {
    const { log, sessions, store } = this.#needs
    for (const { id, role, projectId, metadata } of sessions.store.records()) {
      const { success, data } = PendingMessageSchema.safeParse(metadata)
      if (!success || role !== 'flowboard' || projectId === undefined) continue
      // A process of that version is still about to write it.
      if (data.flowboardSeedClaim && !isAbandoned(data.flowboardSeedClaim)) continue
      try {
        await store.complete(projectId, id, async ({ title, pendingSummary }) => {
          const { engine } = sessions.engine
          const content = data.flowboardRequestSummary ?? pendingSummary ?? this.#describeLegacyBoard(title)
          if ((await engine.readMessages(id)).length === 0) {
            await engine.replaceMessages(id, [{ id: randomUUID(), role: 'user', content }])
          }
          sessions.changes.update(id, ({ metadata: newest, updatedAt }) => {
            const { flowboardRequestSummary: _request, flowboardSeedClaim: _claim, ...others } = newest ?? {}
            return { metadata: { ...others, flowboardSeeded: true }, updatedAt }
          })
        })
      } catch (error) {
        log.error({ err: error, sessionId: id }, 'The conversation of a flowboard has no first message yet')
      }
    }
  }

  async #takeBack(projectId: string, flowboardId: string, cause: unknown): Promise<void> {
    const { store, sessions } = this.#needs
    const takeBack = async () => {
      await sessions.engine.engine.delete(flowboardId)
      await store.delete(projectId, flowboardId)
    }
    const [rollback] = await Promise.allSettled([takeBack()])
    if (rollback.status === 'fulfilled') return
    const reason = formatError(rollback.reason)
    throw new Error(`Flowboard creation failed and rollback was incomplete: ${reason}`, { cause })
  }

  async #deleteBoard(projectId: string, flowboardId: string): Promise<void> {
    const { store } = this.#needs
    const staged = await store.stageDelete(projectId, flowboardId)
    if (!staged) return
    await store.commitDelete(staged)
    this.#announce({ projectId, id: flowboardId }, 'deleted')
  }

  #isBeingDeleted(flowboardId: string): boolean {
    return readSessionDeletionJournal(this.#needs.dataDir, flowboardId)?.phase === 'committed'
  }

  #describeLegacyBoard(title: string): string {
    return this.#needs.config.get(language) === 'en'
      ? `This Flowboard was migrated from an earlier version. Its original request was not stored; use the board “${title}” as context.`
      : `Este Flowboard se migró desde una versión anterior. Su solicitud original no estaba almacenada; usa el tablero «${title}» como contexto.`
  }

  #announce(
    { projectId, id: flowboardId }: Pick<ProjectFlowboard, 'projectId' | 'id'>,
    change: 'created' | 'metadata' | 'diagram' | 'deleted',
    clientMutationId?: string,
  ): void {
    const payload = { projectId, flowboardId, change, ...(clientMutationId !== undefined && { clientMutationId }) }
    this.#needs.broadcast({ kind: 'flowboard-updated', payload })
  }
}

/** Tells the agent of a board's conversation about its board. */
function describeOwnBoard(flowboardId: string): string {
  return `# Flowboard
This conversation belongs to flowboard ${flowboardId}, on which the user and you draw together. Do the work on the board itself, with the flowboard tools: read it first, since the user may have changed it. Before using one of them, call \`tool_search\` with its exact name, such as \`flowboard_create_node\`, so that it is loaded.`
}
