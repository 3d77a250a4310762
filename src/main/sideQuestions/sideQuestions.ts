import type { ChannelRequest } from '@loomdesk/ipc'
import type { SideQuestion, SideQuestionResult } from '@loomdesk/ipc/areas/sideQuestion'
import type { ServiceBase } from '../service/index.ts'
import { refuseBeyondSpendLimit, type SessionManager } from '../sessions/index.ts'
import type { SessionMailbox } from './sessionMailbox.ts'
import {
  copyContext,
  findConversation,
  readFork,
  SIDE_QUESTION_METADATA_KEY,
  type SideQuestionFork,
  textOf,
} from './sideQuestionFork.ts'

interface Needs extends Pick<ServiceBase, 'broadcast' | 'now'> {
  sessions: SessionManager
  mailbox: SessionMailbox
}

/** Questions beside a conversation. Each has a session of its own, so that the conversation goes on undisturbed. */
export class SideQuestions {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async create({
    parentSessionId,
    question,
    contextMessages,
  }: ChannelRequest<'sideQuestion:create'>): Promise<{ childSessionId: string; forkId: string }> {
    const { sessions, now } = this.#needs
    const parent = sessions.store.rawRecord(parentSessionId)
    if (!parent) throw new Error(`Unknown parent session: ${parentSessionId}`)
    refuseBeyondSpendLimit(findConversation(sessions.store, parentSessionId) ?? parent)
    const items = copyContext(await sessions.transcripts.readMessages(parentSessionId), contextMessages)
    const { projectPath, environmentId, providerId, modelId, workspaceRoot, workspaceRoots, workspaceIsolation } =
      parent
    const draft = sessions.creation.draft({
      projectPath,
      environmentId,
      providerId,
      modelId,
      kind: 'session',
      // Its agent looks, and changes nothing.
      mode: 'plan',
      startedBy: parent.origin,
    })
    const fork: SideQuestionFork = {
      version: 1,
      forkId: `side-fork-${crypto.randomUUID()}`,
      childSessionId: draft.id,
      parentSessionId,
      anchorMessageId: items.at(-1)?.messageId ?? '',
      question,
      context: { version: 1, capturedAt: new Date(now()).toISOString(), items },
    }
    sessions.creation.add({
      ...draft,
      workspaceRoot,
      workspaceRoots,
      workspaceIsolation,
      marks: { sideQuestion: true },
      metadata: { [SIDE_QUESTION_METADATA_KEY]: fork },
    })
    await sessions.delivery.send({ sessionId: draft.id, text: question })
    return { childSessionId: draft.id, forkId: fork.forkId }
  }

  async read(childSessionId: string): Promise<SideQuestion | null> {
    const { sessions } = this.#needs
    const fork = readFork(sessions.store.requireRecord(childSessionId).metadata)
    if (!fork) return null
    const messages = await sessions.transcripts.readMessages(childSessionId)
    const replies = messages.filter(({ role }) => role === 'assistant').map(textOf)
    const { question, parentSessionId } = fork
    return { question, parentSessionId, reply: replies.findLast((text) => text !== '') ?? '' }
  }

  async complete({ childSessionId, status, answer }: ChannelRequest<'sideQuestion:complete'>): Promise<void> {
    const { sessions, mailbox, broadcast, now } = this.#needs
    const fork = readFork(sessions.store.rawRecord(childSessionId)?.metadata)
    if (!fork) throw new Error(`Unknown side-question fork: ${childSessionId}`)
    const { parentSessionId, anchorMessageId, question } = fork
    sessions.store.requireRecord(parentSessionId)
    const card: SideQuestionResult = {
      kind: 'side-question-result',
      resultId: `side-result-${crypto.randomUUID()}`,
      childSessionId,
      parentSessionId,
      anchorMessageId,
      status,
      answer,
      completedAt: new Date(now()).toISOString(),
      question,
    }
    const { id, text, createdAt } = await mailbox.send({
      sourceSessionId: childSessionId,
      targetSessionId: parentSessionId,
      correlationId: `side-question:${card.resultId}`,
      text: JSON.stringify(card),
    })
    const line = { source: 'side-question', eventId: id, at: createdAt, message: text } as const
    broadcast({ kind: 'log', sessionId: parentSessionId, payload: line })
    sessions.changes.update(childSessionId, ({ state }) => (state === 'idle' ? { state: status } : undefined))
  }
}
