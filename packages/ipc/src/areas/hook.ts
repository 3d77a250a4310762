import type { HookEvent, HookRunSummary } from '@loomdesk/engine-shared/browser'
import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../contract.ts'
import type { InstructionSource } from './instructions.ts'

export type { HookRunSummary } from '@loomdesk/engine-shared/browser'

/** A program of the person or their project that runs at a certain point of an agent's work. */
export interface HookSource extends InstructionSource {
  event: HookEvent
  /** The project brings it, and the person has not confirmed this content yet. */
  waits: boolean
  /** Of the content, as far as it could be read. */
  sha256?: string
}

/** What the person reads before they let a hook run. */
export interface HookText {
  text: string
  /** Of the file as it was read. */
  sha256: string
}

const inWindow = { permission: LOCAL, remote: 'local-only' } as const

/** A session, or the folder in which one is to begin. Without either, there are the person's own hooks alone. */
const PlaceInput = z.strictObject({ sessionId: z.string().min(1).optional(), folder: z.string().min(1).optional() })
const HookInput = PlaceInput.extend({ path: z.string().min(1) })

export const hookChannels = {
  'hook:list': channel(inWindow, PlaceInput).answers<HookSource[]>(),
  'hook:read': channel(inWindow, HookInput).answers<HookText>(),
  /** Lets a project's hook run for as long as it has this very content, or no longer. */
  'hook:trust': channel(inWindow, HookInput.extend({ sha256: z.string(), trusted: z.boolean() })).answers<void>(),
  /** The newest first, as long as the application runs. */
  'hook:runs': channel(
    inWindow,
    z.strictObject({ sessionId: z.string().min(1), limit: z.number().optional() }),
  ).answers<HookRunSummary[]>(),
} satisfies ChannelArea<'hook'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof hookChannels> {}
}
