import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'

/** What one session has been sent by another. */
export interface SessionMessage {
  id: string
  sourceSessionId: string
  targetSessionId: string
  text: string
  status: 'queued' | 'read'
  createdAt: number
  /** A message that is sent again with it is there once. */
  correlationId?: string | undefined
}

const id = z.string().min(1)

export const mailboxChannels = {
  /** Oldest first. */
  'session:mailbox': channel(
    { permission: LOCAL, remote: ofSession('read') },
    SessionInput.extend({ includeRead: z.boolean().optional() }),
  ).answers<SessionMessage[]>(),
  'session:sendMessage': channel(
    {
      permission: LOCAL,
      remote: ({ sourceSessionId, targetSessionId }: { sourceSessionId: string; targetSessionId: string }) => [
        ...ofSession('send')({ sessionId: sourceSessionId }),
        ...ofSession('read')({ sessionId: targetSessionId }),
      ],
    },
    z.strictObject({ sourceSessionId: id, targetSessionId: id, text: z.string().trim().min(1).max(100_000) }),
  ).answers<SessionMessage>(),
  'session:markMessageRead': channel(
    { permission: LOCAL, remote: ofSession('write') },
    SessionInput.extend({ messageId: id }),
  ).answers<SessionMessage | undefined>(),
} satisfies ChannelArea<'session'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof mailboxChannels> {}
  interface SessionEventPayloads {
    /** Another session has sent something, or it was read. */
    'mailbox-changed': Record<string, never>
  }
}
