import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues } from '../setting.ts'

export const ConfigGetInput = z.strictObject({ key: z.string().min(1) })

export const ConfigSetInput = z.strictObject({ key: z.string().min(1), value: z.unknown().optional() })

/** The file with all earlier settings, which was damaged. It stands here until the person has read of it. */
export const lostSettings = setting('support.lostSettings', { schema: z.string() })

/** Like `lostSettings`, for a damaged file in whose place the earlier settings hold again. */
export const restoredSettings = setting('support.restoredSettings', { schema: z.string() })

/** All other files of the application that were damaged, where they are kept, until the person has read of them. */
export const damagedFiles = setting('support.damagedFiles', { schema: z.array(z.string()), default: [] })

export const configChannels = {
  /** Answers what holds: the organisation's value, the stored one or the default. */
  'config:get': channel({ permission: LOCAL, remote: '*' }, ConfigGetInput).answers<unknown>(),
  /** Without a value the default holds again. */
  'config:set': channel({ permission: LOCAL, remote: 'local-only' }, ConfigSetInput).answers<void>(),
} satisfies ChannelArea<'config'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof configChannels> {}
  interface Settings extends SettingValues<typeof lostSettings | typeof restoredSettings | typeof damagedFiles> {}
  interface EventPayloads {
    /** Settings hold something else now, whoever changed them: an interface, the application, or another process. */
    'config-changed': { keys: readonly string[] }
  }
}
