import { z } from 'zod'
import { approvalChannels } from './areas/approval.ts'
import { authChannels } from './areas/auth.ts'
import { configChannels } from './areas/config.ts'
import { executionEnvironmentChannels } from './areas/executionEnvironment.ts'
import { folderChannels } from './areas/folder.ts'
import { fsChannels } from './areas/fs.ts'
import { permissionChannels } from './areas/permission.ts'
import { modelChannels, providerChannels } from './areas/provider.ts'
import { questionChannels } from './areas/question.ts'
import { sessionChannels } from './areas/session.ts'
import { systemChannels } from './areas/system.ts'
import { teamChannels } from './areas/team.ts'

/**
 * Every request that an interface can send to the main process, by the channel's name. Each area describes its channels
 * and events in a file of its own in `areas`; only a new area needs a line here, in `events.ts` and in `index.ts`.
 */
export const channelContracts = {
  ...approvalChannels,
  ...authChannels,
  ...configChannels,
  ...executionEnvironmentChannels,
  ...folderChannels,
  ...fsChannels,
  ...permissionChannels,
  ...modelChannels,
  ...providerChannels,
  ...questionChannels,
  ...sessionChannels,
  ...systemChannels,
  ...teamChannels,
}

/** The names of all channels by their keys. */
export const Channels = Object.fromEntries(
  Object.keys(channelContracts).map((name) => [
    name.replaceAll(/:(.)/g, (_, first: string) => first.toUpperCase()),
    name,
  ]),
) as { readonly [C in ChannelName as ChannelKey<C>]: C }

type Contracts = typeof channelContracts

export type ChannelName = keyof Contracts

/** What a caller passes. */
export type ChannelInput<C extends ChannelName> = z.input<Contracts[C]['input']>

/** What the handler gets: the input once it is checked, with its defaults filled in. */
export type ChannelRequest<C extends ChannelName> = z.output<Contracts[C]['input']>

export type ChannelAnswer<C extends ChannelName> = Contracts[C]['answer']

/** The parameters of a typed `invoke` behind the channel's name: none for a channel without input. */
export type ChannelArguments<C extends ChannelName> =
  undefined extends ChannelInput<C> ? [input?: ChannelInput<C>] : [input: ChannelInput<C>]

/** One handler for every channel. `Context` says who asks. */
export type ChannelHandlers<Context> = {
  [C in ChannelName]: (request: ChannelRequest<C>, context: Context) => ChannelAnswer<C> | Promise<ChannelAnswer<C>>
}

/** Names from outside may be anything, "toString" included. */
export function isChannelName(name: string): name is ChannelName {
  return Object.hasOwn(channelContracts, name)
}

/** Checks what arrived on a channel. What does not fit is refused in a sentence that names the field. */
export function parseChannelInput<C extends ChannelName>(channel: C, input: unknown): ChannelRequest<C> {
  const { success, data, error } = channelContracts[channel].input.safeParse(input)
  if (success) return data as ChannelRequest<C>
  const faults = z.prettifyError(error).split('✖ ').slice(1)
  const sentence = faults.map((fault) => fault.trim().replaceAll(/\s+/g, ' ')).join('; ')
  throw new Error(`"${channel}" cannot take this: ${sentence}`, { cause: error })
}

/** "session:planUserEdit" has the key `sessionPlanUserEdit`. */
type ChannelKey<Name extends string> = Name extends `${infer Area}:${infer Rest}`
  ? `${Area}${Capitalize<ChannelKey<Rest>>}`
  : Name
