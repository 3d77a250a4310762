/*
 * Makes new sessions out of existing ones in three ways. A fork and a transition copy the
 * conversation, with the files it refers to, under a new id; a handoff starts a fresh conversation
 * from one message that sums up the old one. In all three the messages are stored under the new id
 * before the session itself is added. The link back is kept in the session's marks, metadata or
 * handoff, and `listEarlier` follows the handoffs while `detach` cuts one.
 */
import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import { artifactReferences, rewriteArtifactReferences, type SessionFiles } from '@loomdesk/engine-core/artifacts'
import { opensTurn } from '@loomdesk/engine-core/sessions'
import type { ProviderMessage } from '@loomdesk/engine-shared'
import { type ChannelRequest, localizedError } from '@loomdesk/ipc'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { ProviderStore } from '../providers/index.ts'
import { isActive, type SessionManager, type SessionRecord } from '../sessions/index.ts'
import { buildHandoffContext } from './handoffContext.ts'

interface Needs {
  sessions: SessionManager
  providers: Pick<ProviderStore, 'listModelOptions'>
  files: Pick<SessionFiles, 'copy'>
}

/** How the conversation knows what the session that it continues has handed over. */
const SESSION_HANDOFF_MESSAGE_KIND = 'session_handoff'

/** Makes sessions that go on where others are. */
export class Continuations {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /**
   * Works while the parent is running too, since `#continue` leaves out the unfinished turn. The
   * parent's revision is noted, 0 if it has none.
   */
  fork({ sessionId, title }: ChannelRequest<'session:fork'>): Promise<SessionSummary> {
    const parent = this.#needs.sessions.store.requireRecord(sessionId)
    if (parent.role === 'flowboard') {
      throw new Error('A Flowboard session cannot be forked away from its canonical Flowboard.')
    }
    const draft = this.#draftBeside(parent, title ?? `${parent.title} (fork)`)
    const source = { forkSourceSessionId: sessionId, forkSourceRevision: parent.lifecycleRevision ?? 0 }
    return this.#continue(sessionId, draft.id, async () =>
      this.#needs.sessions.creation.add({
        ...draft,
        marks: { continues: sessionId },
        metadata: { parentSessionId: sessionId, createdBy: 'session-fork', ...source },
      }),
    )
  }

  transition({ sessionId, title, ...place }: ChannelRequest<'session:transition'>): Promise<SessionSummary> {
    const { creation, store } = this.#needs.sessions
    const { role, mode, environmentId, ...parent } = store.requireRecord(sessionId)
    // "Print" moved to /work/shop becomes "Print — shop". The base name of a root folder is empty,
    // and then "project" stands in.
    const defaultTitle = `${parent.title} — ${basename(place.projectPath) || 'project'}`
    const model = this.#findModel(parent)
    // `takeOver` does the refusing, for boards and for running sessions. Mode and environment come
    // from the source session and, being spread later, win over anything in `place`.
    return this.takeOver(sessionId, async (id) =>
      creation.createSession({
        ...place,
        ...model,
        role: role === 'plan' ? role : 'chat',
        mode,
        environmentId,
        kind: 'session',
        sessionId: id,
        title: title ?? defaultTitle,
      }),
    )
  }

  /** Has a session that `create` makes with the given id go on with the conversation of another one. */
  async takeOver(sessionId: string, create: (id: string) => Promise<SessionSummary>): Promise<SessionSummary> {
    const { changes, store } = this.#needs.sessions
    const { role, state, lifecycleRevision: transitionRevision = 0 } = store.requireRecord(sessionId)
    if (role === 'flowboard') throw new Error('A Flowboard session cannot transition to another project or workspace.')
    // Stricter than `fork`, which accepts a running parent and drops its open turn.
    if (isActive(state)) {
      const message = 'Cannot transition a running session; wait for its turn to finish.'
      throw localizedError(message, 'continuation.working')
    }
    // The id is chosen here, not by `create`, because the conversation is stored under it first.
    return this.#continue(sessionId, randomUUID(), async (id) => {
      const session = await create(id)
      const metadata = { parentSessionId: sessionId, createdBy: 'session-transition', transitionRevision }
      store.setSessionMetadata(id, metadata)
      // Spreads the marks that `create` gave the session, which would otherwise be replaced by
      // this one alone.
      changes.set(id, { marks: { ...session.marks, continues: sessionId } })
      // Read again, because `session` dates from before the marks were set.
      return store.get(id)!
    })
  }

  /**
   * Copies neither messages nor files: the new session opens with a single user message built from
   * the old conversation. It requires that no agent of the source is at work.
   */
  async handOff({ sessionId }: ChannelRequest<'session:handOff'>): Promise<SessionSummary> {
    const { activity, creation, engine, store, transcripts } = this.#needs.sessions
    const source = store.requireRecord(sessionId)
    if (activity.isWorking(source)) {
      throw localizedError('The agents of the session are at work.', 'continuation.agentsWorking')
    }
    const messages = await transcripts.readStored(sessionId)
    const draft = this.#draftBeside(source, source.title)
    const opening: ProviderMessage = {
      id: randomUUID(),
      role: 'user',
      content: `[Handoff from the previous session: reference context, not a new request]\n\n${buildHandoffContext(messages)}`,
      metadata: { kind: SESSION_HANDOFF_MESSAGE_KIND },
    }
    await engine.engine.replaceMessages(draft.id, [opening])
    return creation.add({
      ...draft,
      projectId: source.projectId,
      titleIsDefault: true,
      handoff: { fromSessionId: sessionId, fromTitle: source.title },
      metadata: { parentSessionId: sessionId, createdBy: 'session-handoff' },
    })
  }

  detach(sessionId: string): SessionSummary {
    const { changes, engines, store } = this.#needs.sessions
    const { handoff, metadata } = store.requireRecord(sessionId)
    if (!handoff) throw new Error(`Session "${sessionId}" does not come from a handoff.`)
    // The parent is cleared just where `handOff` recorded it. Metadata written by another way of
    // creating a session stays.
    if (metadata?.createdBy === 'session-handoff') store.setSessionMetadata(sessionId, { parentSessionId: undefined })
    changes.set(sessionId, { handoff: undefined })
    // Comes after the record has changed, so that the renewed engine no longer finds a handoff.
    engines.renew(sessionId)
    return store.get(sessionId)!
  }

  /** The conversations that were handed on until this one began, nearest first. */
  listEarlier(sessionId: string): string[] {
    const { store } = this.#needs.sessions
    const earlier: string[] = []
    const findSource = (id: string) => store.rawRecord(id)?.handoff?.fromSessionId
    // If the third session came from the second and that from the first, the result is [second,
    // first]. The walk ends at a session without a handoff or a missing record, and the two id
    // checks stop it from circling.
    for (let id = findSource(sessionId); id && id !== sessionId && !earlier.includes(id); id = findSource(id)) {
      earlier.push(id)
    }
    return earlier
  }

  /** The conversation is there before the session: a crash in between leaves none without it. */
  async #continue(
    parentId: string,
    id: string,
    create: (id: string) => Promise<SessionSummary>,
  ): Promise<SessionSummary> {
    const { access, engine, store } = this.#needs.sessions
    try {
      // Messages are read and their files copied within one `access.read` of the parent.
      const messages = await access.read(parentId, async () =>
        this.#copyFiles(parentId, id, await this.#readFinished(parentId)),
      )
      await engine.engine.replaceMessages(id, messages)
      return await create(id)
    } catch (error) {
      // Clears away the stored conversation if no session came of it. Once a record exists, the
      // conversation belongs to that session and stays, even though `create` failed.
      if (!store.rawRecord(id)) await engine.engine.delete(id)
      throw error
    }
  }

  /** Reads a conversation up to the last turn that has ended. */
  async #readFinished(sessionId: string): Promise<ProviderMessage[]> {
    const { store, transcripts, turns } = this.#needs.sessions
    const messages = await transcripts.readStored(sessionId)
    if (!isActive(store.requireRecord(sessionId).state)) return messages
    // The start of a turn in another process is unknown here.
    const startedAt = turns.get(sessionId)?.startedAt
    // With a known start, the running turn is the first whose opening is followed by a message
    // from that time or later, or by none yet. Say turns open at 0 and 4, their next messages have
    // `ts` 100 and 900, and the start is 500: the result is 4, and messages 0 to 3 are kept.
    // Without a start, the last opening is taken for the running turn.
    const opening =
      startedAt === undefined
        ? messages.findLastIndex(opensTurn)
        : messages.findIndex(
            (message, index) => opensTurn(message) && (messages[index + 1]?.ts ?? Infinity) >= startedAt,
          )
    // No match means that the running turn has stored nothing yet, so all messages belong to
    // finished turns.
    return opening === -1 ? messages : messages.slice(0, opening)
  }

  async #copyFiles(from: string, to: string, messages: ProviderMessage[]): Promise<ProviderMessage[]> {
    // Maps each old id to that of its copy. An id for which `copy` returns nothing is left out.
    const copies = new Map<string, string>()
    for (const id of artifactReferences(messages)) {
      const copy = await this.#needs.files.copy(id, from, to)
      if (copy) copies.set(id, copy)
    }
    return rewriteArtifactReferences(messages, copies)
  }

  /** Drafts a session for the same work in the same place. */
  #draftBeside(parent: SessionRecord, title: string): SessionRecord {
    const { projectPath, environmentId, mode, role, origin, thinking, reasoningEffort } = parent
    // The draft supplies a new id and the defaults; the fields spread over it below put the
    // session into the parent's folder, worktree and branch. Both sessions then share one working
    // copy.
    const draft = this.#needs.sessions.creation.draft({
      projectPath,
      environmentId,
      mode,
      title,
      ...this.#findModel(parent),
      role: role === 'plan' ? role : 'chat',
      kind: 'session',
      startedBy: origin,
    })
    const { workspaceRoot, workspaceIsolation, worktreePath, branch, baseBranch } = parent
    return {
      ...draft,
      thinking,
      reasoningEffort,
      workspaceRoot,
      workspaceRoots: [{ rootId: 'root', path: workspaceRoot, owner: draft.id }],
      workspaceIsolation,
      worktreePath,
      branch,
      baseBranch,
    }
  }

  /** Finds the model of a session. Nothing for one that is gone: the session begins with the usual one. */
  #findModel({ providerId, modelId }: Pick<SessionRecord, 'modelId' | 'providerId'>) {
    // Provider and model must match in the same option. The empty object adds nothing when spread,
    // which leaves the choice to whoever creates the session.
    const options = this.#needs.providers.listModelOptions()
    const isThere = options.some((option) => option.providerId === providerId && option.modelId === modelId)
    return isThere ? { providerId, modelId } : {}
  }
}
