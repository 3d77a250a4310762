import type { PermissionCode, RemoteScope, SessionVerb } from '@loomdesk/access'
import { z } from 'zod'

/**
 * Every request that an interface can send to the main process, by the channel's name. Each area declares its own, so
 * that a new one is a file in `areas` and nothing else.
 */
export interface ChannelContracts {}

/** The events that the main process sends, by their kind, with what each one carries. The areas declare them, too. */
export interface EventPayloads {}

/** The events of single sessions. They name their session, so that a device which may see only some gets no other's. */
export interface SessionEventPayloads {}

/** The type of every setting that interfaces see, by its key: the page knows them without loading a schema. */
export interface Settings {}

/** What an area's channels add: `interface ChannelContracts extends Contracts<typeof folderChannels> {}`. */
export type Contracts<Channels> = Channels

/** In place of a permission code: no role in an organization governs the channel. */
export const LOCAL = 'local' as const

export type ChannelPermission = PermissionCode | typeof LOCAL

/**
 * What a paired device needs to use the channel from afar: one scope, or several that depend on the request. "local-only"
 * says that no scope will ever do.
 */
export type RemoteRule<Request> = RemoteScope | 'local-only' | ((request: Request) => readonly RemoteScope[])

/** Of a channel for what belongs to one session. `ofSession` makes its rule. */
export const SessionInput = z.strictObject({ sessionId: z.string().min(1) })

/** The rule for what belongs to one session: `remote: ofSession('read')`. */
export function ofSession(verb: SessionVerb) {
  return ({ sessionId }: { sessionId: string }): RemoteScope[] => [`session:${sessionId}:${verb}`]
}

/** All that both sides need to know of a channel. */
export interface ChannelContract<Input extends z.ZodType = z.ZodType, Answer = unknown> {
  /** What the person's role has to allow. The main process asks before the handler runs. */
  permission: ChannelPermission
  /** Without a rule only the window can use the channel. */
  remote?: RemoteRule<never>
  input: Input
  /** Has only a type: the main process is trusted, so nobody checks what it answers. */
  answer: Answer
}

/** The channels of one area. Their names begin with it, so two areas never declare the same channel. */
export type ChannelArea<Area extends string> = Record<`${Area}:${string}`, ChannelContract>

/** Describes a channel: `channel({ permission: LOCAL, remote: 'files:read' }, FolderInput).answers<Folder[]>()`. */
export function channel<Input extends z.ZodType>(
  access: { permission: ChannelPermission; remote?: RemoteRule<z.output<Input>> },
  input: Input,
) {
  return {
    // Without a type no handler fits, so it cannot be forgotten.
    answers: <Answer = never>(): ChannelContract<Input, Answer> => ({
      ...access,
      input,
      answer: undefined as Answer,
    }),
  }
}

/** Checks what arrived on a channel. What does not fit is refused in a sentence that names the field. */
export function parseChannelInput<Input extends z.ZodType>(
  channel: string,
  { input }: ChannelContract<Input>,
  argument: unknown,
): z.output<Input> {
  const { success, data, error } = input.safeParse(argument)
  if (success) return data
  const faults = z.prettifyError(error).split('✖ ').slice(1)
  const sentence = faults.map((fault) => fault.trim().replaceAll(/\s+/g, ' ')).join('; ')
  throw new Error(`"${channel}" cannot take this: ${sentence}`, { cause: error })
}
