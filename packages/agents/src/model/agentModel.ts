import {
  agentMessagesToMessages,
  type AgentModel,
  type AgentModelEvent,
  type AgentModelRequest,
  type DoneChunk,
  type FinishEvent,
  type FinishReason,
  type HandlerStreamChunk,
  type ModelHandler,
  type ReasoningChunk,
  type ReasoningMetadata,
  type ToolCallsChunk,
} from '@loomdesk/engine-shared'
import { describeFailure } from './providerFailure.ts'

/** A model handler, or a way to get one that is used when the first request is made. */
export type ModelHandlerSource = ModelHandler | Promise<ModelHandler> | (() => ModelHandler | Promise<ModelHandler>)

/** Lets the agent loop talk to a model handler. Whatever fails arrives as the last event of the answer. */
export function createAgentModelFromApiHandler(source: ModelHandlerSource): Required<AgentModel> {
  let handler: Promise<ModelHandler> | undefined

  async function openHandler(): Promise<ModelHandler> {
    const opening = (handler ??= (async () => (typeof source === 'function' ? source() : source))())
    try {
      return await opening
    } catch (error) {
      // The next request tries again, with a new key perhaps.
      if (handler === opening) handler = undefined
      throw error
    }
  }

  async function openAnswer(request: AgentModelRequest): Promise<AsyncIterable<AgentModelEvent>> {
    const opened = await openHandler()
    return opened.stream ? opened.stream(request) : streamMessage(opened, request)
  }

  return {
    async *stream(request) {
      const earlyUsage: AgentModelEvent[] = []
      let hasAnswered = false
      let hasToolCall = false
      let finish: FinishEvent | undefined
      try {
        for await (const event of await openAnswer(request)) {
          if (event.type === 'finish') {
            finish = event
            break
          }
          if (event.type === 'usage' && !hasAnswered) {
            earlyUsage.push(event)
            continue
          }
          if (!hasAnswered) yield* earlyUsage
          hasAnswered = true
          hasToolCall ||= event.type === 'tool-call-delta'
          yield event
        }
        finish ??= { type: 'finish', reason: hasToolCall ? 'tool-calls' : 'stop' }
      } catch (error) {
        finish ??= { type: 'finish', reason: 'error', ...describeFailure(error) }
      }
      // A stop may arrive as a success or as a failure. A time limit is no stop.
      if (request.signal?.aborted) finish.reason = 'aborted'
      // A request that failed before it answered shows its failure first, so that it can be made again.
      if (!hasAnswered && finish.reason !== 'error') yield* earlyUsage
      yield finish
    },

    async dispose() {
      const opened = await handler?.catch(() => undefined)
      await opened?.dispose?.()
    },
  }
}

/** For a handler that knows provider messages only. */
async function* streamMessage(handler: ModelHandler, request: AgentModelRequest): AsyncGenerator<AgentModelEvent> {
  handler.setAbortSignal?.(request.signal)
  const answer = handler.createMessage(
    request.systemPrompt ?? '',
    agentMessagesToMessages(request.messages),
    request.tools.map(({ name, description, inputSchema }) => ({ name, description, inputSchema })),
  )
  for await (const chunk of answer) yield* toAgentModelEvents(chunk)
}

/** What a piece of a handler's answer means to the agent loop: one event or none. */
export function toAgentModelEvents(chunk: HandlerStreamChunk): AgentModelEvent[] {
  switch (chunk.type) {
    case 'text':
      return [{ type: 'text-delta', text: chunk.text }]
    case 'reasoning':
      return [{ type: 'reasoning-delta', text: chunk.reasoning, metadata: toReasoningMetadata(chunk) }]
    case 'tool_calls':
      return [toToolCallDelta(chunk)]
    case 'usage': {
      const { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens, thoughtsTokenCount, totalCost } = chunk
      const reasoningTokenCount = thoughtsTokenCount
      const usage = { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens, reasoningTokenCount, totalCost }
      return [{ type: 'usage', usage }]
    }
    case 'done': {
      const { error, status, retryAfterMs } = chunk
      return [{ type: 'finish', reason: doneFinishReason(chunk), error, status, retryAfterMs }]
    }
    default:
      // Handlers of extensions may send what this version does not know.
      return []
  }
}

function doneFinishReason(chunk: DoneChunk): FinishReason {
  // An answer that a time limit cut off counts as delivered for some providers, but names the error.
  if (!chunk.success || chunk.error) return 'error'
  return chunk.incompleteReason === 'max_tokens' ? 'max-tokens' : 'stop'
}

function toReasoningMetadata({ signature, details }: ReasoningChunk): ReasoningMetadata | undefined {
  if (signature) return { thoughtSignature: signature, details }
  return details === undefined ? undefined : { details }
}

function toToolCallDelta({ tool_call: call, signature }: ToolCallsChunk): AgentModelEvent {
  const { id, name, arguments: input } = call.function
  return {
    type: 'tool-call-delta',
    toolCallId: call.call_id || id,
    toolName: name,
    ...(typeof input === 'string' ? { inputText: input } : { input }),
    metadata: signature ? { thoughtSignature: signature } : undefined,
  }
}
