import { type AgentModelEvent, type FinishEvent, formatError } from '@loomdesk/engine-shared'
import type { ProviderMetadata, TextStreamPart, ToolSet } from 'ai'
import { toReasoningMetadata, toWireToolName } from '../messages/index.ts'
import type { GatewayRequest } from '../request/index.ts'
import { INCOMPLETE_ANSWER, NO_MODEL_ANSWER } from './failure.ts'
import { joinReasoningDetails } from './modules/index.ts'
import { buildRecoverableToolErrorMetadata, buildToolCallMetadata } from './tools.ts'

type AnswerPart = TextStreamPart<ToolSet>
type StepEnd = Extract<AnswerPart, { type: 'finish-step' }>

/** How the adapters say that an answer was cut off. Not all of them do, so `finish` finds it out by itself. */
const MISSING_END = /stream ended without a finish/

/** Finds the path in arguments that are still being written. */
const PATH_ARGUMENT = /"(?:file_?)?path"\s*:\s*("(?:[^"\\\p{Cc}]|\\(?:["\\/bfnrt]|u[\da-f]{4}))*")/iu

/** Turns the parts of a provider's answer into the events of the agent loop. */
export class AnswerReader {
  /** What went wrong first. */
  failure: unknown
  /** Absent when the answer broke off. */
  end: StepEnd | undefined
  /** What the provider said that it sends. */
  contentType: string | undefined
  readonly #toolNames: ReadonlyMap<string, string>
  readonly #onToolCallBegun: GatewayRequest['onToolCallBegun']
  /** Calls of which the file is not known yet, with the beginning of their arguments. */
  readonly #begunCalls = new Map<string, { toolName: string; inputText: string }>()
  readonly #reasoningMetadata = new Map<string, ProviderMetadata>()
  readonly #thinkingAccount: string | undefined
  #reasoningDetails: unknown[] = []
  #hasText = false
  #hasToolCall = false

  constructor(
    { tools = [], onToolCallBegun }: Pick<GatewayRequest, 'tools' | 'onToolCallBegun'>,
    thinkingAccount?: string,
  ) {
    this.#onToolCallBegun = onToolCallBegun
    this.#thinkingAccount = thinkingAccount
    this.#toolNames = new Map(tools.map(({ name }) => [toWireToolName(name), name]))
  }

  addReasoningDetails(details: readonly unknown[]): void {
    this.#reasoningDetails.push(...details)
  }

  *read(part: AnswerPart): Generator<AgentModelEvent> {
    if (part.type === 'text-delta') {
      this.#hasText = true
      yield { type: 'text-delta', text: part.text }
    } else if (part.type === 'reasoning-start' || part.type === 'reasoning-delta' || part.type === 'reasoning-end') {
      yield* this.#readReasoning(part)
    } else if (part.type === 'tool-input-start' || part.type === 'tool-input-delta') {
      this.#announceToolCall(part)
    } else if (part.type === 'tool-call') {
      yield* this.#takeReasoningDetails()
      yield this.#readToolCall(part)
    } else if (part.type === 'finish-step') {
      yield* this.#takeReasoningDetails()
      this.end = part
    } else if (part.type === 'error' && !MISSING_END.test(formatError(part.error))) {
      this.failure ??= part.error
    }
  }

  /** How the answer ended, if not with a failure. */
  finish(): FinishEvent {
    const { finishReason, rawFinishReason } = this.end ?? {}
    if (finishReason === 'length') return { type: 'finish', reason: 'max-tokens' }
    if (finishReason === 'content-filter' && !this.#hasText) {
      return {
        type: 'finish',
        reason: 'error',
        error: 'The provider withheld the answer: its content filter refused it.',
      }
    }
    // An answer that is whole says why it ended.
    const isWhole = finishReason && finishReason !== 'error' && (finishReason !== 'other' || rawFinishReason)
    if (!isWhole || rawFinishReason === 'error') {
      return { type: 'finish', reason: 'error', error: this.#isFromModel() ? INCOMPLETE_ANSWER : NO_MODEL_ANSWER }
    }
    return { type: 'finish', reason: this.#hasToolCall ? 'tool-calls' : 'stop' }
  }

  #isFromModel(): boolean {
    return this.#hasText || this.#hasToolCall || !/\b(?:html|json)\b/.test(this.contentType ?? '')
  }

  /** Signatures and encrypted reasoning arrive in any piece. They are passed on in one of their own, after the text. */
  *#readReasoning(
    part: Extract<AnswerPart, { type: 'reasoning-start' | 'reasoning-delta' | 'reasoning-end' }>,
  ): Generator<AgentModelEvent> {
    // OpenAI's summaries come paragraph by paragraph, each with its number behind the same id.
    if (part.type === 'reasoning-start' && /:[1-9]\d*$/.test(part.id)) yield { type: 'reasoning-delta', text: '\n\n' }
    if (part.type === 'reasoning-delta' && part.text) yield { type: 'reasoning-delta', text: part.text }
    if (part.providerMetadata) {
      const metadata = { ...this.#reasoningMetadata.get(part.id) }
      for (const [name, bucket] of Object.entries(part.providerMetadata)) {
        metadata[name] = { ...metadata[name], ...bucket }
      }
      this.#reasoningMetadata.set(part.id, metadata)
    }
    if (part.type !== 'reasoning-end') return
    const owner = this.#thinkingAccount && { chatGpt: { account: this.#thinkingAccount } }
    const metadata = toReasoningMetadata({ ...this.#reasoningMetadata.get(part.id), ...owner })
    if (metadata) yield { type: 'reasoning-delta', text: '', metadata }
    yield* this.#takeReasoningDetails()
  }

  *#takeReasoningDetails(): Generator<AgentModelEvent> {
    if (this.#reasoningDetails.length === 0) return
    const details = { openaiCompatible: { reasoning_details: joinReasoningDetails(this.#reasoningDetails) } }
    this.#reasoningDetails = []
    yield { type: 'reasoning-delta', text: '', metadata: { details } }
  }

  #announceToolCall(part: Extract<AnswerPart, { type: 'tool-input-start' | 'tool-input-delta' }>): void {
    if (part.type === 'tool-input-start') {
      if (part.providerExecuted) return
      const toolName = this.#nameTool(part.toolName)
      this.#begunCalls.set(part.id, { toolName, inputText: '' })
      this.#onToolCallBegun?.({ toolName })
      return
    }
    const call = this.#begunCalls.get(part.id)
    if (!call) return
    call.inputText += part.delta
    const path = PATH_ARGUMENT.exec(call.inputText)?.[1]
    if (path !== undefined) this.#onToolCallBegun?.({ toolName: call.toolName, path: JSON.parse(path) as string })
    if (path !== undefined || call.inputText.length > 2000) this.#begunCalls.delete(part.id)
  }

  #nameTool(wireName: string): string {
    return this.#toolNames.get(wireName) ?? wireName
  }

  #readToolCall(part: Extract<AnswerPart, { type: 'tool-call' }>): AgentModelEvent {
    const { toolCallId, input } = part
    const toolName = this.#nameTool(part.toolName)
    if (part.providerExecuted) return { type: 'provider-tool', toolName, input }
    this.#hasToolCall = true
    if (!part.invalid) {
      return { type: 'tool-call-delta', toolCallId, toolName, input, metadata: buildToolCallMetadata(part) }
    }
    // Arguments that are no JSON reach the agent as they are: it tells the model what was wrong with them.
    const asWritten = typeof input === 'string' ? { inputText: input } : { input }
    const metadata = buildRecoverableToolErrorMetadata({ part, toolName, errorMessage: formatError(part.error) })
    return { type: 'tool-call-delta', toolCallId, toolName, ...asWritten, metadata }
  }
}
