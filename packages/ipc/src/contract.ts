import type { PermissionCode } from '@loomdesk/access'
import { z } from 'zod'

/**
 * Every request that an interface can send to the main process, by the channel's name. Each area declares its own, so
 * that a new one is a file in `areas` and nothing else.
 */
export interface ChannelContracts {}

/** Every kind of event that the main process sends, with its payload. The areas declare them, too. */
export interface EventPayloads {}

/** The type of every setting that interfaces see, by its key: the page knows them without loading a schema. */
export interface Settings {}

/** What an area's channels add: `interface ChannelContracts extends Contracts<typeof folderChannels> {}`. */
export type Contracts<Channels> = Channels

/** In place of a permission code: no role in an organization governs the channel. */
export const LOCAL = 'local'

export type ChannelPermission = PermissionCode | typeof LOCAL

/** All that both sides need to know of a channel. */
export interface ChannelContract<Input extends z.ZodType = z.ZodType, Answer = unknown> {
  /** What the person's role has to allow. The main process asks before the handler runs. */
  permission: ChannelPermission
  input: Input
  /** Has only a type: the main process is trusted, so nobody checks what it answers. */
  answer: Answer
}

/** The channels of one area. Their names begin with it, so two areas never declare the same channel. */
export type ChannelArea<Area extends string> = Record<`${Area}:${string}`, ChannelContract>

/** Describes a channel: `channel({ permission: LOCAL }, FolderInput).answers<Folder[]>()`. */
export function channel<Input extends z.ZodType>({ permission }: { permission: ChannelPermission }, input: Input) {
  return {
    // Without a type no handler fits, so it cannot be forgotten.
    answers: <Answer = never>(): ChannelContract<Input, Answer> => ({
      permission,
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
