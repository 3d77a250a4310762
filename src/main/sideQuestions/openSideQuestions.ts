/*
 * Connects side questions to the sessions and to the channels that the interface calls. The
 * session module charges what a side question costs to the conversation beside which it was asked,
 * and refuses further turns once that conversation has reached its limit. It also gives the
 * answering agent its special instructions and shows the answers that have come as notices. The
 * channels pass their input on to one shared SideQuestions.
 */
import { describeSideQuestion, readSideQuestion } from '@loomdesk/engine-core/side-questions'
import { sideQuestionChannels } from '@loomdesk/ipc/areas/sideQuestion'
import { serve } from '../ipc/index.ts'
import { isSideAnswer, type SessionMailbox } from '../mailbox/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { refuseBeyondSpendLimit, type SessionManager, type SessionModule } from '../sessions/index.ts'
import { findConversation } from './sideQuestionFork.ts'
import { SideQuestions } from './sideQuestions.ts'

interface Needs extends ServiceBase {
  sessions: SessionManager
  mailbox: SessionMailbox
}

/** Opens what lets people ask something beside a conversation. */
export function openSideQuestions(needs: Needs) {
  const { mailbox, sessions } = needs
  const sideQuestions = new SideQuestions(needs)
  const sessionModule: SessionModule = {
    // For a session that is no side question, findConversation gives undefined and nothing is
    // checked here.
    preflight({ sessionId }) {
      const conversation = findConversation(sessions.store, sessionId)
      if (conversation) refuseBeyondSpendLimit(conversation)
    },
    // Adds the cost to what the conversation has spent, so 0.02 and a use of 0.01 make 0.03. A
    // cost of zero or none writes nothing, and updatedAt keeps its value.
    onUse(sessionId, { costUsd }) {
      const conversation = findConversation(sessions.store, sessionId)
      if (!conversation || !costUsd) return
      sessions.changes.update(conversation.id, ({ spentUsd, updatedAt }) => ({
        spentUsd: spentUsd + costUsd,
        updatedAt,
      }))
    },
    // Appends to the system prompt and keeps what it said before. Other sessions get their config
    // back as it was.
    extendConfig(sessionId, config) {
      const fork = readSideQuestion(sessions.store.requireRecord(sessionId).metadata)
      return fork ? { ...config, systemPrompt: `${config.systemPrompt}\n\n${describeSideQuestion(fork)}` } : config
    },
    // Carries the same id, time and text as the log line that SideQuestions broadcasts when an
    // answer arrives.
    listNotices: (sessionId) =>
      mailbox
        .list(sessionId, true)
        .filter(isSideAnswer)
        .map(({ id, createdAt, text }) => ({ eventId: id, at: createdAt, message: text })),
  }
  return {
    sessionModule,
    channels: serve(sideQuestionChannels, {
      'sideQuestion:create': (input) => sideQuestions.create(input),
      'sideQuestion:read': ({ childSessionId }) => sideQuestions.read(childSessionId),
      'sideQuestion:complete': (input) => sideQuestions.complete(input),
    }),
  }
}
