import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'
import { z } from 'zod'

export type AwayStatus = 'waiting' | 'failed' | 'completed' | 'active' | 'idle'

export interface AwayLink {
  kind: string
  id: string
}

/** What a session has done while nobody looked. */
export interface AwaySummary {
  sessionId: string
  status: AwayStatus
  /** One line, in Spanish. */
  headline: string
  counts: { errors: number; changes: number; tools: number }
  links: AwayLink[]
  /** The turn that it ends with, counted from the first, and the last thing that happened. */
  revision: number
  cursor: number
}

export interface AwayReadMarker {
  revision: number
  cursor: number | string
}

/** A summary as one device sees it. */
export interface AwayProjection {
  surface: 'desktop' | 'remote'
  sessionId: string
  summary: AwaySummary
  /** The device has seen exactly this summary. */
  read: boolean
  readMarker?: AwayReadMarker
}

export const awayChannels = {
  /** With `markRead`, the device has seen the answer from then on. */
  'away:summary': channel(
    { permission: LOCAL, remote: ofSession('read') },
    SessionInput.extend({ markRead: z.boolean().optional() }),
  ).answers<AwayProjection>(),
} satisfies ChannelArea<'away'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof awayChannels> {}
}
