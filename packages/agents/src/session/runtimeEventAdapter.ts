/*
 * Translates each event of the runtime into the list of session events it stands for, which may be
 * empty. Most of the work is in what a single event does not tell: usage arrives as totals and
 * leaves as growth, a tool's duration needs the time of its start, and repeated texts and messages
 * are dropped. That memory lives in four fields and holds for one run, so `reset` has to come
 * between runs. Otherwise the new totals would be measured against the old ones.
 */
import {
  type AgentMessage,
  MAX_PLAUSIBLE_CONTEXT_TOKENS,
  readPromptTokens,
  type RunUsage,
  safeJsonStringify,
  type SessionStreamEvent,
  type ToolResultPart,
  type UsageReport,
} from '@loomdesk/engine-shared'
import { describeTurnFailure } from '../model/index.ts'
import type { AgentRunResult, AgentRuntimeEvent, ToolFinishedEvent, ToolStartedEvent } from '../runtime/types.ts'
import { deriveFinishReason } from './agentResult.ts'

/** Turns what an agent runtime reports into the events of its session. It follows one run at a time. */
export class RuntimeEventAdapter {
  readonly #now: () => number
  /**
   * The totals of the latest report, from which the next growth is measured.
   */
  #lastUsage: RunUsage = { inputTokens: 0, outputTokens: 0 }
  /**
   * Start times by call id, held from the start of a call until its end.
   */
  #toolStartedAt = new Map<string, number>()
  #seenMessageIds = new Set<string>()
  #lastAccumulated = new Map<string, string>()

  constructor(now: () => number = Date.now) {
    this.#now = now
  }

  /** Readies it for the next run, whose totals begin at zero. */
  reset(): void {
    this.#lastUsage = { inputTokens: 0, outputTokens: 0 }
    this.#toolStartedAt.clear()
    this.#seenMessageIds.clear()
    this.#lastAccumulated.clear()
  }

  translate(event: AgentRuntimeEvent): SessionStreamEvent[] {
    switch (event.type) {
      case 'iteration-started':
        // An iteration that starts again under the same number can thus report the same text anew.
        this.#lastAccumulated.clear()
        return [{ type: 'iteration_start', iteration: event.iteration }]
      case 'assistant-text-delta':
        if (!this.acceptAccumulated('text', event.iteration, event.accumulatedText)) return []
        return [{ type: 'content_start', contentType: 'text', text: event.text }]
      case 'assistant-reasoning-delta':
        if (!this.acceptAccumulated('reasoning', event.iteration, event.accumulatedText)) return []
        return [{ type: 'content_start', contentType: 'reasoning', reasoning: event.text }]
      case 'usage-updated':
        return this.translateUsage(event.usage, event.report, event.isAside)
      case 'message-added':
        // A message that is announced twice in a run is reported once, by its id.
        if (this.#seenMessageIds.has(event.message.id)) return []
        this.#seenMessageIds.add(event.message.id)
        return [{ type: 'message_added' }]
      case 'assistant-message':
        return this.translateAssistantMessage(event.message)
      case 'provider-tool':
        return [{ type: 'provider_tool', toolName: event.toolName, input: event.input }]
      case 'tool-call-begun':
        return [{ type: 'tool_call_begun', toolName: event.toolName, path: event.path }]
      case 'tool-started':
        return this.translateToolStarted(event)
      case 'tool-finished':
        return this.translateToolFinished(event)
      case 'iteration-finished': {
        const { iteration, toolCallCount } = event
        return [{ type: 'iteration_end', iteration, toolCallCount, hadToolCalls: toolCallCount > 0 }]
      }
      case 'status-notice':
        return [{ type: 'notice', noticeType: 'status', message: event.message, metadata: event.metadata }]
      case 'run-failed': {
        const error = { name: event.error.name, ...describeTurnFailure(event.error, this.#now()) }
        return [{ type: 'error', error, recoverable: false, iteration: event.snapshot.iteration }]
      }
      case 'run-finished':
        return this.translateRunFinished(event.result)
      case 'run-started':
        break
    }
    return []
  }

  /** Answers false for text that has been reported already. */
  acceptAccumulated(kind: 'text' | 'reasoning', iteration: number, value: string): boolean {
    // Text and reasoning are compared apart. After "Hel", "Hello" is new and passes, while a
    // second "Hello" in the same iteration is dropped.
    const key = `${kind}:${iteration}`
    if (this.#lastAccumulated.get(key) === value) return false
    this.#lastAccumulated.set(key, value)
    return true
  }

  translateAssistantMessage(message: AgentMessage): SessionStreamEvent[] {
    const events: SessionStreamEvent[] = []
    const text = joinTexts(message, 'text')
    // A message without text, such as one that only calls tools, gives no end event for text. The
    // same holds for reasoning below.
    if (text) events.push({ type: 'content_end', contentType: 'text', text })
    const reasoning = joinTexts(message, 'reasoning')
    if (reasoning) events.push({ type: 'content_end', contentType: 'reasoning', reasoning })
    return events
  }

  translateToolStarted({ toolCall }: Pick<ToolStartedEvent, 'toolCall'>): SessionStreamEvent[] {
    const { toolCallId, toolName, input } = toolCall
    this.#toolStartedAt.set(toolCallId, this.#now())
    return [{ type: 'content_start', contentType: 'tool', toolName, toolCallId, input }]
  }

  translateToolFinished({ toolCall, message }: Pick<ToolFinishedEvent, 'toolCall' | 'message'>): SessionStreamEvent[] {
    const { toolCallId, toolName } = toolCall
    const startedAt = this.#toolStartedAt.get(toolCallId)
    // Once removed, the start cannot be taken for that of a later call with the same id.
    this.#toolStartedAt.delete(toolCallId)
    // Without such a part, the event still goes out, with neither output nor error.
    const result = message.content.find((part) => part.type === 'tool-result')
    return [
      {
        type: 'content_end',
        contentType: 'tool',
        toolName,
        toolCallId,
        output: result?.output,
        error: deriveToolError(result),
        durationMs: startedAt === undefined ? undefined : this.#now() - startedAt,
      },
    ]
  }

  /**
   * Works on the difference to the previous report: input totals of 1000 and then 2500 give 1500
   * for the second answer. The cache counts of the event come from `report`, not from the
   * difference. An aside leaves out the context size but still moves the base, or the next answer
   * would be charged with its tokens.
   */
  translateUsage(totals: Readonly<RunUsage>, report: UsageReport, isAside = false): SessionStreamEvent[] {
    const last = this.#lastUsage
    const { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens, totalCost } = totals
    // Copying the fields keeps the base as it was, even if the caller goes on changing its own
    // object.
    this.#lastUsage = { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens, totalCost }

    const prompt = growth(inputTokens, last.inputTokens)
    // Cached tokens may or may not be part of the input already, which this helper sorts out. A
    // result beyond the plausible maximum is withheld below.
    const contextTokens = readPromptTokens({
      inputTokens: prompt,
      cacheReadTokens: growth(cacheReadTokens, last.cacheReadTokens),
      cacheWriteTokens: growth(cacheWriteTokens, last.cacheWriteTokens),
    })
    // Unlike the token counts, this may be negative. When a total falls from 0.01 to nothing, the
    // event says -0.01, so the costs of a run still add up to its total.
    const cost = (totalCost ?? 0) - (last.totalCost ?? 0)
    return [
      {
        type: 'usage',
        inputTokens: prompt,
        outputTokens: growth(outputTokens, last.outputTokens),
        cacheReadTokens: report.cacheReadTokens,
        cacheWriteTokens: report.cacheWriteTokens,
        cost: cost === 0 ? undefined : cost,
        contextTokens: isAside || contextTokens > MAX_PLAUSIBLE_CONTEXT_TOKENS ? undefined : contextTokens,
        totalInputTokens: inputTokens,
        totalOutputTokens: outputTokens,
        totalCacheReadTokens: cacheReadTokens,
        totalCacheWriteTokens: cacheWriteTokens,
        totalCost,
      },
    ]
  }

  translateRunFinished(result: AgentRunResult): SessionStreamEvent[] {
    const { outputText, iterations, usage } = result
    return [
      { type: 'done', reason: deriveFinishReason(result), text: outputText, iterations, usage: toRunUsage(usage) },
    ]
  }
}

/**
 * Makes a new object of these five members, so nothing else that the runtime keeps with them gets
 * into the event.
 */
export function toRunUsage(usage: Readonly<RunUsage>): RunUsage {
  const { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens, totalCost } = usage
  return { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens, totalCost }
}

/**
 * A missing count is zero, and a total that went back gives 0: 10 after 1000 is no growth.
 */
function growth(total = 0, last = 0): number {
  return Math.max(0, total - last)
}

function joinTexts(message: AgentMessage, type: 'text' | 'reasoning'): string {
  // The parts are joined without a separator, in their order in the message.
  return message.content.map((part) => (part.type === type ? part.text : '')).join('')
}

/** What a failed call says of its failure. */
function deriveToolError(result: ToolResultPart | undefined): string | undefined {
  if (!result?.isError) return undefined
  const { output } = result
  if (typeof output === 'string') return output
  // Plain JSON leaves out the message of an Error, so it is read directly.
  return output instanceof Error ? output.message : safeJsonStringify(output)
}
