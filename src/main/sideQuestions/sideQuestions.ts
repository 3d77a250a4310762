/*
 * Creates, reads and completes side questions. Creating one copies recent messages of the parent
 * into a fork, which gets its own session through the side question store, and then sends the
 * question there as a normal message. Reading takes the reply from that session's transcript, and
 * completing puts the chosen answer into the parent's mailbox and announces it. No state is held
 * between the calls: all of it lies in the sessions and the mailbox.
 */
import {
  completeSideQuestionFork,
  createSideQuestionFork,
  createSideQuestionMailboxPublisher,
  readSideQuestion,
} from '@loomdesk/engine-core/side-questions'
import type { ChannelRequest } from '@loomdesk/ipc'
import type { SideQuestion, SideQuestionResult } from '@loomdesk/ipc/areas/sideQuestion'
import type { SessionMailbox } from '../mailbox/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { refuseBeyondSpendLimit, type SessionManager, textOf } from '../sessions/index.ts'
import { copyContext, findConversation } from './sideQuestionFork.ts'
import { createSideQuestionStore } from './sideQuestionStore.ts'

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
    // Checked before anything is created, so a refusal leaves no session behind. For a question
    // beside another question the limit of the outermost conversation counts; an ordinary parent
    // answers for itself.
    refuseBeyondSpendLimit(findConversation(sessions.store, parentSessionId) ?? parent)
    const messages = await sessions.transcripts.readMessages(parentSessionId)
    // Messages without text are left out before counting, so 20 means the last 20 that say
    // something. With a count of 0 the list is empty, and the anchor falls back to the last
    // message of all.
    const items = copyContext(messages, contextMessages)
    const { forkId, childSessionId } = await createSideQuestionFork(createSideQuestionStore(sessions), {
      parentSessionId,
      question,
      // An empty conversation has no message on which the question could hang.
      anchorMessageId: items.at(-1)?.messageId ?? messages.at(-1)?.id ?? parentSessionId,
      context: { items },
      now: new Date(now()).toISOString(),
      workspace: { mode: 'read-only', projectPath: parent.projectPath },
      childSessionId: crypto.randomUUID(),
      remote: { deviceId: 'local-desktop' },
    })
    // Must follow the fork, which creates the session that this message goes to. The caller gets
    // ids and fetches the reply later with read().
    await sessions.delivery.send({ sessionId: childSessionId, text: question })
    return { childSessionId, forkId }
  }

  async read(childSessionId: string): Promise<SideQuestion | null> {
    const { sessions } = this.#needs
    const fork = readSideQuestion(sessions.store.requireRecord(childSessionId).metadata)
    if (!fork) return null
    const messages = await sessions.transcripts.readMessages(childSessionId)
    // A message may hold no text, for instance while the agent just calls tools. The search from
    // the end skips those and finds the latest that says something.
    const replies = messages.filter(({ role }) => role === 'assistant').map(textOf)
    const { question, parentSessionId } = fork
    return { question, parentSessionId, reply: replies.findLast((text) => text !== '') ?? '' }
  }

  async complete(input: ChannelRequest<'sideQuestion:complete'>): Promise<void> {
    const { sessions, mailbox, broadcast, now } = this.#needs
    // Looked up here because the result handed to publish lacks the question, and the card shows
    // both.
    const question = readSideQuestion(sessions.store.rawRecord(input.childSessionId)?.metadata)?.question ?? ''
    const publisher = createSideQuestionMailboxPublisher({
      async send(message) {
        // The message is stored before it is announced, and the announcement takes its id and time
        // from the stored one. A listener that reloads the notices therefore finds the same entry.
        const { id, text, createdAt } = await mailbox.send(message)
        const line = { source: 'side-question', eventId: id, at: createdAt, message: text } as const
        broadcast({ kind: 'log', sessionId: message.targetSessionId, payload: line })
      },
    })
    const publish = async (result: Omit<SideQuestionResult, 'question'>) => {
      // The conversation may have been deleted while the question was open. Looking it up first
      // keeps an answer from being stored for a session that is gone.
      sessions.store.requireRecord(result.parentSessionId)
      const card: SideQuestionResult = { ...result, question }
      await publisher.publish(card)
    }
    const completedAt = new Date(now()).toISOString()
    await completeSideQuestionFork(createSideQuestionStore(sessions), { publish }, { ...input, completedAt })
  }
}
