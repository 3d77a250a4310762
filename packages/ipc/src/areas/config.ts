import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../channel.ts'

export const ConfigGetInput = z.strictObject({ key: z.string().min(1) })

export const ConfigSetInput = z.strictObject({ key: z.string().min(1), value: z.unknown() })

export const configChannels = {
  /** Answers what holds: the organisation's value, the stored one or the default. */
  'config:get': channel(LOCAL, ConfigGetInput).answers<unknown>(),
  /** Without a value the default holds again. */
  'config:set': channel(LOCAL, ConfigSetInput).answers<void>(),
} satisfies ChannelArea<'config'>

export interface ConfigEvents {
  /** Settings hold something else now, whoever changed them: an interface, the application, or another process. */
  'config-changed': { keys: readonly string[] }
}
