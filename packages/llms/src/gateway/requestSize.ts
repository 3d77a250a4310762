import { estimateRequestInputTokens, readPromptTokens } from '@loomdesk/engine-shared'
import type { GatewayModelDefinition, GatewayRequest } from '../request/index.ts'

/** Room for the answer, without which a request is not worth sending. */
const GATEWAY_OUTPUT_RESERVE_TOKENS = 1_024

export interface RequestSize {
  /** All tokens of the prompt. */
  inputTokens: number
  /** How many of them are only estimated. Code has up to half as many again as its length suggests. */
  uncertainTokens: number
  /** How many the provider should have in its cache since the last answer. */
  cachedTokens: number
}

/** How large a request is: what the last answer reported, and an estimate of what has come since. */
export function measureRequest(
  request: Pick<GatewayRequest, 'systemPrompt' | 'messages' | 'tools'>,
  contextWindow = Infinity,
): RequestSize {
  const { messages } = request
  const estimated = estimateRequestInputTokens(request)
  const last = messages.findLastIndex(({ metrics }) => metrics?.inputTokens)
  const answer = messages[last]
  // A younger message before it is a summary: the answer was given to a longer conversation.
  if (answer?.metrics && messages.slice(0, last).every(({ createdAt }) => createdAt <= answer.createdAt)) {
    const uncertainTokens = estimateRequestInputTokens({ messages: messages.slice(last + 1) })
    const reported = readPromptTokens(answer.metrics) + (answer.metrics.outputTokens ?? 0)
    // Some providers do not count cached tokens.
    const inputTokens = Math.max(reported + uncertainTokens, Math.ceil(estimated / 2))
    // Old file contents and pictures may have been left out since, so only the provider knows that there is no room.
    if (inputTokens + GATEWAY_OUTPUT_RESERVE_TOKENS < contextWindow) {
      const { cacheReadTokens = 0, cacheWriteTokens = 0 } = answer.metrics
      return { inputTokens, uncertainTokens, cachedTokens: Math.min(inputTokens, cacheReadTokens + cacheWriteTokens) }
    }
  }
  return { inputTokens: estimated, uncertainTokens: estimated, cachedTokens: 0 }
}

interface OutputLimitInput {
  requestedMaxTokens?: number
  model: Pick<GatewayModelDefinition, 'maxOutputTokens' | 'contextWindow'>
  estimatedInputTokens: number
  /** See `RequestSize`. */
  uncertainTokens?: number
  reserveTokens?: number
  onOverflow?: (overflow: ContextOverflow) => void
}

interface ContextOverflow {
  contextWindow: number
  estimatedInputTokens: number
  reserveTokens: number
}

/**
 * The output limit to send, if any: what was asked for, within what the model can write and what its window has left.
 * The room that is left is no limit by itself, since many endpoints refuse one above their own.
 */
export function resolveGatewayRequestMaxTokens(input: OutputLimitInput): number | undefined {
  const { estimatedInputTokens, uncertainTokens = 0, model, onOverflow } = input
  const { reserveTokens = GATEWAY_OUTPUT_RESERVE_TOKENS } = input
  const limits = [input.requestedMaxTokens, model.maxOutputTokens].filter(isPositive)
  if (isPositive(model.contextWindow)) {
    const { contextWindow } = model
    const room = contextWindow - estimatedInputTokens - reserveTokens
    if (room <= 0) {
      onOverflow?.({ contextWindow, estimatedInputTokens, reserveTokens })
      throw new Error(
        `Gateway request exceeds model context window: estimated ${estimatedInputTokens} tokens, reserve ${reserveTokens}, context ${contextWindow}.`,
      )
    }
    // Providers refuse a request whose prompt and output limit together are more than the window.
    if (limits.length > 0) limits.push(Math.max(room / 4, room - uncertainTokens / 2))
  }
  return limits.length > 0 ? Math.max(1, Math.floor(Math.min(...limits))) : undefined
}

function isPositive(value: number | undefined): value is number {
  return value !== undefined && Number.isFinite(value) && value > 0
}
