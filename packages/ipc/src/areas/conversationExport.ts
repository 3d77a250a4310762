import { z } from 'zod'
import { channel, ofSession, SessionInput, type ChannelArea, LOCAL } from '../contract.ts'

export interface ExportedConversation {
  filename: string
  mimeType: string
  contentBase64: string
  /** Of the kept outputs and attached files, also those that are only named. */
  artifactCount: number
  /** Named without their content. */
  excludedArtifactCount: number
  /** Left out of the conversation itself. */
  excludedPictureCount: number
}

export const exportChannels = {
  /** One file with the conversation and what belongs to it, without keys, paths and permissions. */
  'session:export': channel(
    { permission: LOCAL, remote: ofSession('read') },
    SessionInput.extend({ format: z.literal('json') }),
  ).answers<ExportedConversation>(),
} satisfies ChannelArea<'session'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof exportChannels> {}
}
