/*
 * Builds one mailbox and hands it out together with the clean-up for deleted sessions and the
 * channel handlers. The handlers add what the mailbox leaves to its callers: they check that both
 * sessions exist, and keep answers to side questions out of the list.
 */
import { mailboxChannels } from '@loomdesk/ipc/areas/mailbox'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'
import { SessionMailbox } from './sessionMailbox.ts'

interface Needs extends ServiceBase {
  sessions: SessionManager
}

/** Opens what sessions, and people in them, send to other sessions. */
export function openMailbox(needs: Needs) {
  const { store } = needs.sessions
  const mailbox = new SessionMailbox(needs)
  const sessionModule: SessionModule = {
    removal: {
      name: 'mailbox',
      remove: async (ids) => {
        // One after the other, as each removal changes the same file.
        for (const id of ids) await mailbox.removeSession(id)
      },
    },
  }
  return {
    mailbox,
    sessionModule,
    channels: serve(mailboxChannels, {
      // Answers to side questions have a row of their own in the conversation.
      'session:mailbox': ({ sessionId, includeRead }) =>
        mailbox.list(sessionId, includeRead).filter((message) => !isSideAnswer(message)),
      'session:sendMessage': (message) => {
        // Checked before anything is stored, since the mailbox itself takes any id.
        for (const sessionId of [message.sourceSessionId, message.targetSessionId]) store.requireRecord(sessionId)
        return mailbox.send(message)
      },
      'session:markMessageRead': ({ sessionId, messageId }) => mailbox.markRead(messageId, sessionId),
    }),
  }
}

/**
 * The prefix of the correlation id is the only mark of such an answer. A message without that id
 * is an ordinary one.
 */
export function isSideAnswer({ correlationId }: { correlationId?: string | undefined }): boolean {
  return correlationId?.startsWith('side-question:') ?? false
}
