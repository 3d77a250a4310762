import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'

/** What the tools of a session have kept for the person: evidence, findings, and files that lie in no library of documents. */
export interface SessionDeliverable {
  artifactId: string
  /** With the extension that its type has. */
  name: string
  mimeType: string
  sizeBytes: number
  digest: string
  /** Milliseconds since the epoch. */
  createdAt: number
}

const reading = { permission: LOCAL, remote: ofSession('read') }

export const deliverableChannels = {
  /** The newest first. What the session's documents show as well is left out. */
  'session:artifactList': channel(reading, SessionInput).answers<SessionDeliverable[]>(),
  'session:artifactOpen': channel(reading, SessionInput.extend({ artifactId: z.string().min(1) })).answers<{
    contentBase64: string
    preview: SessionDeliverable
  }>(),
} satisfies ChannelArea<'session'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof deliverableChannels> {}
  interface SessionEventPayloads {
    'deliverables-changed': Record<string, never>
  }
}
