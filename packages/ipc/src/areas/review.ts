import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'
import type { SessionSummary } from './session.ts'

export const reviewChannels = {
  /**
   * Opens a session whose agents look through the changes of another one, and change nothing. Without a scope, these are the
   * uncommitted changes, else what agents have done last for the plan.
   */
  'session:startDoverOvoder': channel(
    { permission: LOCAL, remote: ofSession('write') },
    SessionInput.extend({ scope: z.string() }),
  ).answers<SessionSummary>(),
} satisfies ChannelArea<'session'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof reviewChannels> {}
}
