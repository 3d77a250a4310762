import { z } from 'zod'
import { channel, LOCAL, ofSession, type ChannelArea } from '../contract.ts'

const search = {
  query: z.string(),
  limit: z.number().int().positive().max(100).optional(),
}

export const fsChannels = {
  /** Finds files by name in a session's workspace, or in the folder of a session to be. Answers paths relative to it. */
  'fs:glob': channel(
    {
      permission: LOCAL,
      remote: (place) => ('sessionId' in place ? [...ofSession('read')(place), 'files:read'] : ['files:read']),
    },
    z.union([
      z.strictObject({ sessionId: z.string().min(1), ...search }),
      z.strictObject({ folder: z.string().min(1), ...search }),
    ]),
  ).answers<string[]>(),
} satisfies ChannelArea<'fs'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof fsChannels> {}
}
