import type { PermissionCode } from '@loomdesk/access'
import type { z } from 'zod'

/** In place of a permission code: no role in an organization governs the channel. */
export const LOCAL = 'local'

export type ChannelPermission = PermissionCode | typeof LOCAL

/** All that both sides need to know of a channel. */
export interface ChannelContract<Input extends z.ZodType = z.ZodType, Answer = unknown> {
  permission: ChannelPermission
  input: Input
  /** Has only a type: the main process is trusted, so nobody checks what it answers. */
  answer: Answer
}

/** The channels of one area. Their names begin with it, so two areas never declare the same channel. */
export type ChannelArea<Area extends string> = Record<`${Area}:${string}`, ChannelContract>

/** Describes a channel: `channel(LOCAL, FolderAddInput).answers<Folder[]>()`. */
export function channel<Input extends z.ZodType>(permission: ChannelPermission, input: Input) {
  return {
    // Without a type no handler fits, so it cannot be forgotten.
    answers: <Answer = never>(): ChannelContract<Input, Answer> => ({
      permission,
      input,
      answer: undefined as Answer,
    }),
  }
}
