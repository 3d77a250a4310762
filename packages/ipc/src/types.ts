import type { z } from 'zod'
import type { ChannelContract, ChannelContracts, EventPayloads, SessionEventPayloads } from './contract.ts'

export type ChannelName = keyof ChannelContracts

/** What a caller passes. */
export type ChannelInput<C extends ChannelName> = z.input<ChannelContracts[C]['input']>

/** What the handler gets: the input once it is checked, with its defaults filled in. */
export type ChannelRequest<C extends ChannelName> = z.output<ChannelContracts[C]['input']>

export type ChannelAnswer<C extends ChannelName> = ChannelContracts[C]['answer']

/** The parameters of a typed `invoke` behind the channel's name: none for a channel without input. */
export type ChannelArguments<C extends ChannelName> =
  undefined extends ChannelInput<C> ? [input?: ChannelInput<C>] : [input: ChannelInput<C>]

/** One handler for each channel of an area. `Context` says who asks. */
export type ChannelHandlers<Channels extends Record<string, ChannelContract>, Context> = {
  [C in keyof Channels]: (
    request: z.output<Channels[C]['input']>,
    context: Context,
  ) => Channels[C]['answer'] | Promise<Channels[C]['answer']>
}

export type EventKind = keyof EventPayloads | keyof SessionEventPayloads

/** An event on its way to the interfaces. A check of `kind` tells which payload it carries. */
export type EventEnvelope<Kind extends EventKind = EventKind> = {
  [K in Kind]: K extends keyof SessionEventPayloads
    ? { kind: K; sessionId: string; payload: SessionEventPayloads[K] }
    : { kind: K; sessionId?: undefined; payload: K extends keyof EventPayloads ? EventPayloads[K] : never }
}[Kind] & {
  /** Set when the event is sent. It rises with each one, so that an interface takes each once. */
  eventNumber?: number
}
