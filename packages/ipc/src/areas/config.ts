import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../channel.ts'

export const ConfigGetInput = z.strictObject({ key: z.string().min(1) })

export const ConfigSetInput = z.strictObject({ key: z.string().min(1), value: z.unknown() })

export const configChannels = {
  /** Answers the stored value, or nothing when the key was never written. */
  'config:get': channel(LOCAL, ConfigGetInput).answers<unknown>(),
  'config:set': channel(LOCAL, ConfigSetInput).answers<void>(),
} satisfies ChannelArea<'config'>
