import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../contract.ts'
import { setting } from '../setting.ts'

const Host = z.string().trim().min(1).max(255)

const RemoteHost = z.strictObject({
  id: z.string().min(1),
  name: z.string().trim().min(1).max(100),
  /** As `ssh` takes it: an alias or an address, with or without a user. */
  host: Host,
  /** Where jobs run there unless they say otherwise. */
  remoteCwd: z.string().trim().min(1).optional(),
})

/** Another machine on which background jobs can run. */
export type RemoteHost = z.output<typeof RemoteHost>

export const remoteHosts = setting('remoteHosts', {
  schema: z.array(RemoteHost),
  default: [],
  changedBy: 'service',
})

export interface RemoteHostTest {
  ok: boolean
  hasTmux: boolean
  /** What the interface says in the person's language. "refused" is explained by the message alone. */
  result: 'ready' | 'noTmux' | 'timeout' | 'refused'
  message: string
}

export const remoteHostChannels = {
  'remoteHost:list': channel({ permission: LOCAL, remote: 'local-only' }, z.undefined()).answers<RemoteHost[]>(),
  /** Adds a machine, or changes the one with this id. */
  'remoteHost:save': channel({ permission: LOCAL, remote: 'local-only' }, RemoteHost).answers<RemoteHost[]>(),
  'remoteHost:delete': channel(
    { permission: LOCAL, remote: 'local-only' },
    z.strictObject({ id: z.string().min(1) }),
  ).answers<RemoteHost[]>(),
  /** Never fails for a machine that cannot be reached. */
  'remoteHost:test': channel(
    { permission: LOCAL, remote: 'local-only' },
    z.strictObject({ host: Host }),
  ).answers<RemoteHostTest>(),
} satisfies ChannelArea<'remoteHost'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof remoteHostChannels> {}
}
