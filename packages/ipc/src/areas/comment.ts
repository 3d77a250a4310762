import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'
import { MAX_COMMENT_LENGTH } from '../constants/comment.ts'

/** What a person says about a line that has changed. */
export interface LineComment {
  artifactId: string
  /** Relative to the session's folder. */
  file: string
  line: number
  /** As they have written it. */
  summary: string
  /** The text of the line. */
  code?: string
  /** The line is one that was there before, and is counted as it was then. */
  isRemoved?: boolean
  /** "open" until the agent has it, which gets it with the next message. */
  status: string
}

const text = z
  .string()
  .max(MAX_COMMENT_LENGTH)
  .refine((body) => body.trim() !== '', 'A comment needs a text.')

export const SessionArtifactCommentInput = SessionInput.extend({
  /** Chosen by the interface, so that a comment that is sent again is there once. */
  commentId: z.string().min(1).max(200),
  file: z.string().min(1),
  line: z.int().positive(),
  body: text,
  code: z.string().max(1000).optional(),
  isRemoved: z.boolean().optional(),
})

export const lineCommentChannels = {
  'session:artifactComment': channel(
    { permission: 'project:approve', remote: ofSession('write') },
    SessionArtifactCommentInput,
  ).answers<{ artifactId: string; findings: LineComment[] }>(),
} satisfies ChannelArea<'session'>

export const commentChannels = {
  /** The oldest first. */
  'comment:list': channel({ permission: LOCAL, remote: ofSession('read') }, SessionInput).answers<LineComment[]>(),
  'comment:remove': channel(
    { permission: 'project:approve', remote: ofSession('write') },
    SessionInput.extend({ artifactId: z.string().min(1) }),
  ).answers<void>(),
} satisfies ChannelArea<'comment'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof lineCommentChannels>, Contracts<typeof commentChannels> {}
  interface SessionEventPayloads {
    'comments-changed': { comments: LineComment[] }
  }
}
