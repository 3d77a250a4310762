import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../channel.ts'

export const fsChannels = {
  /** Finds files of the session's workspace by name. Answers paths relative to it. */
  'fs:glob': channel(
    LOCAL,
    z.strictObject({
      sessionId: z.string().min(1),
      query: z.string(),
      limit: z.number().int().positive().max(100).optional(),
    }),
  ).answers<string[]>(),
} satisfies ChannelArea<'fs'>
