import {
  addMissingBrackets,
  addUsage,
  EMPTY_CONTENT_TEXT,
  parseToolInput,
  safeJsonStringify,
  type AgentMessage,
  type AgentMessagePart,
  type FinishReason,
  type ReasoningDeltaEvent,
  type ReasoningPart,
  type TextPart,
  type ToolCallAssembly,
  type ToolCallDeltaEvent,
  type ToolCallMetadata,
  type ToolCallPart,
  type UsageReport,
} from '@loomdesk/engine-shared'

/** A call as it stands in an answer. */
export interface RequestedToolCall {
  toolCall: ToolCallPart
  /** Why it must not be run, for the model to read. */
  refusal?: string
}

interface ToolCallInProgress extends ToolCallAssembly {
  type: 'tool-call'
  metadata?: ToolCallMetadata
}

/** In characters. No model writes as much, and a conversation that holds it is refused from then on. */
const MAX_ANSWER_LENGTH = 2_000_000

const NO_USAGE = { inputTokens: 0, outputTokens: 0 }

/** Gathers the pieces of one answer. A piece that makes it longer than any real answer is refused with an error. */
export class Answer {
  /** All text so far. */
  text = ''
  reasoning = ''
  usage: UsageReport | undefined
  /** From the first thought to the next other piece. */
  thoughtMs: number | undefined
  #thoughtSince: number | undefined
  readonly #parts: (TextPart | ReasoningPart | ToolCallInProgress)[] = []
  readonly #toolCalls = new Map<string, ToolCallInProgress>()
  #length = 0

  get isEmpty(): boolean {
    return this.#parts.length === 0
  }

  get hasToolCalls(): boolean {
    return this.#toolCalls.size > 0
  }

  addText(text: string): void {
    this.#makeRoom(text)
    this.#endThought()
    this.text += text
    const last = this.#parts.at(-1)
    if (last?.type === 'text') last.text += text
    else this.#parts.push({ type: 'text', text })
  }

  addReasoning({ text, metadata }: ReasoningDeltaEvent): void {
    this.#makeRoom(text)
    this.#thoughtSince ??= Date.now()
    this.reasoning += text
    const signature = metadata?.signature ?? metadata?.thoughtSignature
    const last = this.#parts.at(-1)
    // What the provider wants back covers the text up to it, so what comes after that is a part of its own.
    const continues =
      last?.type === 'reasoning' && (!last.metadata || (!!signature && signature === last.metadata.signature))
    const part: ReasoningPart = continues ? last : { type: 'reasoning', text: '' }
    if (!continues) this.#parts.push(part)
    part.text += text
    if (signature) part.metadata = { ...part.metadata, signature }
    if (metadata?.details !== undefined) part.metadata = { ...part.metadata, details: metadata.details }
  }

  addToolCallPiece({ toolCallId, toolName, inputText = '', input, metadata }: ToolCallDeltaEvent): void {
    this.#makeRoom(input === undefined ? inputText : safeJsonStringify(input))
    this.#endThought()
    let call = this.#toolCalls.get(toolCallId)
    if (!call) {
      call = { type: 'tool-call', toolCallId, inputText: '' }
      this.#toolCalls.set(toolCallId, call)
      this.#parts.push(call)
    }
    call.toolName ||= toolName
    call.inputText += inputText
    call.inputValue = input ?? call.inputValue
    if (metadata) call.metadata = { ...call.metadata, ...metadata }
  }

  addUsage(report: UsageReport): void {
    this.usage = this.usage ? addUsage(addUsage(NO_USAGE, this.usage), report) : report
  }

  /**
   * The answer as the conversation keeps it: only what every model API takes back. So a call that will never have a
   * result is left out, and so is blank text. `earlier` are the messages before it, and `withholdSecrets` takes out of a
   * call what only its tool is to get.
   */
  finish(
    reason: FinishReason,
    earlier: readonly AgentMessage[],
    withholdSecrets: (toolCall: ToolCallPart) => ToolCallPart,
  ): { content: AgentMessagePart[]; toolCalls: RequestedToolCall[] } {
    const isCutShort = reason === 'aborted' || reason === 'error'
    const lastCall = reason === 'max-tokens' ? [...this.#toolCalls.values()].at(-1) : undefined
    const content: AgentMessagePart[] = []
    const toolCalls: RequestedToolCall[] = []
    for (const part of this.#parts) {
      if (part.type !== 'tool-call') {
        // A thought that was cut off is no longer what the provider signed. Without its signature it does no harm.
        const kept = isCutShort ? { type: part.type, text: part.text } : part
        if (kept.text.trim() !== '' || (kept.type === 'reasoning' && 'metadata' in kept)) content.push(kept)
      } else if (!isCutShort) {
        const { toolCall, refusal } = finishToolCall(part, part === lastCall)
        const call = { toolCall: withholdSecrets(withUniqueId(toolCall, earlier)), refusal }
        content.push(call.toolCall)
        toolCalls.push(call)
      }
    }
    if (content.some((part) => part.type !== 'reasoning')) return { content, toolCalls }
    return { content: isCutShort ? [] : [...content, { type: 'text', text: EMPTY_CONTENT_TEXT }], toolCalls }
  }

  #endThought(): void {
    if (this.#thoughtSince !== undefined) this.thoughtMs ??= Date.now() - this.#thoughtSince
  }

  #makeRoom(piece: string): void {
    this.#length += piece.length
    if (this.#length > MAX_ANSWER_LENGTH) {
      throw new Error('The answer was stopped: it is longer than any that a model writes.')
    }
  }
}

function finishToolCall(call: ToolCallInProgress, isLastBeforeLimit: boolean): RequestedToolCall {
  const { toolCallId, toolName = '', inputText, metadata } = call
  const { input, invalidInput, parseError } = parseToolInput(call)
  // The arguments may well read as JSON, since providers complete what was cut off. Half a command is no command.
  const isCutOff = isLastBeforeLimit || (parseError && addMissingBrackets(inputText) === undefined)
  return {
    toolCall: { type: 'tool-call', toolCallId, toolName, input: parseError ? invalidInput : input, metadata },
    refusal: isCutOff
      ? `Tool call ${toolName} was not run: the answer was cut off, so the arguments may be incomplete. Call the tool again with shorter arguments, in several steps if need be.`
      : parseError,
  }
}

/**
 * Some servers number the calls of each answer from the start. In a conversation, an id stands for one call, also for one
 * that a summary has replaced.
 */
function withUniqueId(toolCall: ToolCallPart, earlier: readonly AgentMessage[]): ToolCallPart {
  const { toolCallId: providerCallId, metadata } = toolCall
  const mayBeTaken = earlier.some(
    ({ content, metadata: about }) =>
      about?.kind === 'compaction_summary' ||
      content.some((part) => part.type === 'tool-call' && part.toolCallId === providerCallId),
  )
  if (!mayBeTaken) return toolCall
  const toolCallId = `${providerCallId}_${crypto.randomUUID().slice(0, 8)}`
  return { ...toolCall, toolCallId, metadata: { ...metadata, providerCallId } }
}
