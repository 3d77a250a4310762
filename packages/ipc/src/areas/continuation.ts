import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'
import { SessionTitle, type SessionSummary } from './session.ts'

const making = { permission: 'project:launch', remote: '*' } as const

export const continuationChannels = {
  /** Makes a session that goes on from a copy of the conversation, where its agent worked. */
  'session:fork': channel(making, SessionInput.extend({ title: SessionTitle.optional() })).answers<SessionSummary>(),
  /** Like `session:fork`, but the new session works in another folder. Refused while the session works. */
  'session:transition': channel(
    making,
    SessionInput.extend({
      projectPath: z.string().min(1),
      projectId: z.string().min(1).optional(),
      title: SessionTitle.optional(),
    }),
  ).answers<SessionSummary>(),
  /** Makes a session that begins with an account of this one instead of all its messages. */
  'session:handOff': channel(making, SessionInput).answers<SessionSummary>(),
  /** Keeps what the session was handed, and forgets from where. */
  'session:detachHandoff': channel(
    { permission: LOCAL, remote: ofSession('write') },
    SessionInput,
  ).answers<SessionSummary>(),
} satisfies ChannelArea<'session'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof continuationChannels> {}
}

declare module './session.ts' {
  interface SessionMarks {
    /** The id of the session whose conversation it began with. */
    continues?: string
  }
}
