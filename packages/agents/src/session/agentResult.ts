import type { ModelInfo, ProviderMessage, RunFinishReason, RunUsage, TurnFailure } from '@loomdesk/engine-shared'
import { AgentRuntimeAbortError } from '../runtime/abortError.ts'
import type { AgentRunEndStatus, AgentRunResult } from '../runtime/types.ts'
import { MistakeLimitError } from './runGuard.ts'

/** How one run of a session's agent went. A failed run has a result too. */
export interface AgentResult {
  /** The answer, or why there is none. */
  text: string
  usage: RunUsage
  /** The conversation after the run. */
  messages: ProviderMessage[]
  /** In the order in which they ended. */
  toolCalls: ToolCallRecord[]
  /** 0 when the model was not asked. */
  iterations: number
  finishReason: RunFinishReason
  /** Absent unless the run has failed. */
  error?: TurnFailure
  model: { id: string; provider: string; info?: ModelInfo }
  startedAt: Date
  endedAt: Date
  durationMs: number
}

export interface ToolCallRecord {
  name: string
  input: unknown
  output: unknown
  /** Absent when the call succeeded. */
  error?: string
  durationMs?: number
}

const FINISH_REASONS: Record<AgentRunEndStatus, RunFinishReason> = {
  completed: 'completed',
  failed: 'error',
  aborted: 'aborted',
  max_iterations: 'max_iterations',
}

/** What the end of a run means to the session. Its "done" event and its result both say this. */
export function deriveFinishReason(result: Pick<AgentRunResult, 'status' | 'error'>): RunFinishReason {
  return findMistakeStop(result) ? 'mistake_limit' : FINISH_REASONS[result.status]
}

/** Answers nothing when it was not the session's own guard that stopped the run. */
export function findMistakeStop({ error }: Pick<AgentRunResult, 'error'>): MistakeLimitError | undefined {
  return error instanceof AgentRuntimeAbortError && error.reason instanceof MistakeLimitError ? error.reason : undefined
}
