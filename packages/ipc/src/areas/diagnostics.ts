import type { ContextBudget, SystemDoctorReport, ToolDoctorReport } from '@loomdesk/engine-shared/browser'
import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'
import type { InstructionSource } from './instructions.ts'

const count = z.int().nonnegative()
const measure = z.number().nonnegative()

/** What a window has measured of a session's turns, in milliseconds since `startedAt`. None of it is content. */
export const DiagnosticRunObservation = z.strictObject({
  startedAt: measure.optional(),
  firstPaintMs: measure.optional(),
  firstPromptMs: measure.optional(),
  firstDeltaMs: measure.optional(),
  firstToolMs: measure.optional(),
  closedMs: measure.optional(),
  duplicateEvents: count,
  /** Tools that have ended without a beginning. */
  orphanTools: count,
  reconciliationFailures: count,
  toolNames: z.array(z.string().min(1).max(256)).max(64).optional(),
  deltaCount: count.optional(),
  renderCount: count.optional(),
  memoryMb: measure.optional(),
})
export type DiagnosticRunObservation = z.infer<typeof DiagnosticRunObservation>

/** How much the last request of a session has held, as far as the window knows. */
const ContextUsageObservation = z.discriminatedUnion('status', [
  z.strictObject({ status: z.enum(['observed', 'estimated']), inputTokens: count }),
  z.strictObject({ status: z.literal('unavailable') }),
])
export type ContextUsageObservation = z.infer<typeof ContextUsageObservation>

/** The model that reads the context, and what that has cost so far. */
export interface ContextProvider {
  providerId?: string
  modelId?: string
  contextWindowTokens?: number
  inputTokens?: number
  outputTokens?: number
  cacheReadTokens?: number
  cacheWriteTokens?: number
  costUsd?: number
  usageBySource: { provider: string; model: string; inputTokens: number; costUsd?: number }[]
  uncertainty: 'none' | 'medium' | 'high'
}

/** How a window names the work of a tool. */
const ToolPresenterObservation = z.strictObject({
  toolName: z.string(),
  registry: z.string(),
  /** "generic" where it has no words of its own for it. */
  category: z.string(),
  labelKey: z.string(),
})

export interface EffectiveRule extends InstructionSource {
  source: 'managed' | 'workspace' | 'documents' | 'legacy' | 'global' | 'unknown'
  precedence: number
}

/** What a session's agent is told besides the conversation. */
export interface EffectiveConfiguration {
  rules: EffectiveRule[]
}

const ContextInput = SessionInput.extend({ contextUsage: ContextUsageObservation })
const reading = { permission: LOCAL, remote: ofSession('read') } as const

export const diagnosticsChannels = {
  /** A file for whoever helps: measurements and the state of the repository, without content, keys and places. */
  'diagnostics:bundle': channel(
    reading,
    ContextInput.extend({
      runDiagnostics: DiagnosticRunObservation.optional(),
      performanceBreaches: z.array(z.string()).default([]),
    }),
  ).answers<string>(),
  /** What fills the context of the session's agent. */
  'diagnostics:context': channel(reading, ContextInput).answers<ContextBudget<ContextProvider>>(),
  /** How far a call of a tool would get. */
  'diagnostics:toolDoctor': channel(
    reading,
    SessionInput.extend({ toolName: z.string().min(1), presenter: ToolPresenterObservation.optional() }),
  ).answers<ToolDoctorReport>(),
  /** How the application stands, as far as the session needs it. */
  'diagnostics:systemDoctor': channel(reading, SessionInput).answers<SystemDoctorReport>(),
  'diagnostics:effectiveConfig': channel(reading, SessionInput).answers<EffectiveConfiguration>(),
} satisfies ChannelArea<'diagnostics'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof diagnosticsChannels> {}
}
