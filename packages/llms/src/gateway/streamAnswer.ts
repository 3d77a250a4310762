import type { LanguageModelV3Middleware } from '@ai-sdk/provider'
import {
  type AgentModelEvent,
  type EngineLogger,
  type FinishEvent,
  leveledLog,
  type TelemetryService,
  withTimeout,
} from '@loomdesk/engine-shared'
import { streamText, wrapLanguageModel } from 'ai'
import { markThinkingAccount } from '../config/index.ts'
import { composeAiSdkProviderOptions, wrapFetchForStickySession } from '../options/index.ts'
import { buildRequestMessages } from '../reasoning/index.ts'
import type { GatewayRequest, ProviderCallContext } from '../request/index.ts'
import { AnswerReader } from './answerReader.ts'
import { checkEvents } from './checkEvents.ts'
import { CONNECTION_OPTIONS } from './connection.ts'
import { describeFailure, describeRedirect, readProviderMessage } from './failure.ts'
import type { ProviderModule } from './modules/index.ts'
import { normalizeGatewayTelemetryCorrelation } from './telemetry.ts'
import { diagnosePromptCache } from './promptCacheDiagnosis.ts'
import { reportRateLimits } from './rateLimits.ts'
import { recordProviderRequestCapture, wrapFetchForProviderRequestCapture } from './requestCapture.ts'
import type { RequestSize } from './requestSize.ts'
import { repairMalformedToolCall, toAiSdkTools } from './tools.ts'
import { estimateUsage, pricingInEffect, readUsage } from './usage.ts'

// The library writes its warnings to the console unless told otherwise.
globalThis.AI_SDK_LOG_WARNINGS = false

export interface ModelCall {
  module: ProviderModule
  /** With the output limit that is really sent. */
  request: GatewayRequest
  size: RequestSize
  context: ProviderCallContext
  /** What no event and no log may hold. */
  secrets: readonly string[]
  logger?: EngineLogger
  telemetry?: TelemetryService
}

/**
 * Sends a request once the answer is read, and hands the answer on, the "finish" event last. Whoever stops reading closes
 * the connection.
 */
export async function* streamAnswer(prepare: () => Promise<ModelCall>): AsyncGenerator<AgentModelEvent, void> {
  const call = await prepare()
  const { request, size, context, logger } = call
  const startedAt = new Date()
  const pricing = pricingInEffect(context.model.metadata, startedAt)
  const reader = new AnswerReader(request, markThinkingAccount(context.config))
  const connection = new AbortController()
  let receivedCharacters = 0
  const reportStop = () => request.onStopped?.(estimateUsage(size, receivedCharacters, pricing))
  let result: ReturnType<typeof askModel> | undefined
  try {
    request.signal?.addEventListener('abort', reportStop, { signal: connection.signal })
    result = askModel(call, reader, connection.signal)
    for await (const part of limitSilence(result.fullStream, context.config.timeoutMs)) {
      if (part.type === 'start-step' && part.warnings.length > 0) {
        const ignored = part.warnings.map((warning) => ('feature' in warning ? warning.feature : warning.type))
        leveledLog(logger, 'debug', 'A provider does not take all of a request', { ignored })
      }
      if ('text' in part) receivedCharacters += part.text.length
      else if (part.type === 'tool-input-delta') receivedCharacters += part.delta.length
      yield* reader.read(part)
    }
  } catch (error) {
    reader.failure ??= error
  } finally {
    connection.abort()
  }

  const { end, failure } = reader
  const usage = end && readUsage(end.usage, end.providerMetadata, pricing)
  if (usage) yield { type: 'usage', usage }
  if (failure !== undefined) suppressDanglingStreamPromises(result)
  const finish = finishAnswer(reader, call)
  reportAnswer(finish, Date.now() - startedAt.getTime(), call)
  yield finish
}

function finishAnswer(reader: AnswerReader, { request, secrets, logger }: ModelCall): FinishEvent {
  if (request.signal?.aborted) return { type: 'finish', reason: 'aborted' }
  const { failure } = reader
  const finish = failure === undefined ? reader.finish() : describeFailure(failure, secrets)
  if (finish.reason !== 'error') return finish
  leveledLog(logger, 'error', 'A model request has failed', {
    providerId: request.providerId,
    modelId: request.modelId,
    error: finish.error,
    providerMessage: failure === undefined ? undefined : readProviderMessage(failure, secrets),
  })
  return finish
}

function reportAnswer({ reason, status }: FinishEvent, durationMs: number, { request, telemetry }: ModelCall): void {
  const { providerId, modelId, attribution, metadata } = request
  telemetry?.capture({
    event: 'gateway.request_finished',
    properties: { provider_id: providerId, model_id: modelId, outcome: reason, status, duration_ms: durationMs },
    correlation: normalizeGatewayTelemetryCorrelation(attribution, metadata),
  })
}

function askModel({ module, request, context, secrets }: ModelCall, reader: AnswerReader, connection: AbortSignal) {
  const { accountId, routingProviderId = request.providerId } = context.config
  const connected = wrapFetchForProviderRequestCapture(context.config.fetch ?? fetch, request, secrets)
  const send = wrapFetchForStickySession(connected, request, context) ?? connected
  const model = module.model(request.modelId, {
    async fetch(input, init) {
      const response = await send(input, { ...init, ...CONNECTION_OPTIONS })
      reportRateLimits(response, { providerId: routingProviderId, accountId })
      const location = response.headers.get('location')
      if (location !== null && !response.ok) throw new Error(describeRedirect(location, response.url))
      reader.contentType = response.headers.get('content-type') ?? undefined
      return checkEvents(response, (error) => {
        reader.failure ??= error
      })
    },
    sessionId: typeof request.metadata?.sessionId === 'string' ? request.metadata.sessionId : undefined,
    onReasoningDetails: (details) => reader.addReasoningDetails(details),
  })
  const promptCache = diagnosePromptCache(request, context)
  const messages = buildRequestMessages(request, context)
  const settings = {
    tools: toAiSdkTools(request),
    maxOutputTokens: request.maxTokens,
    temperature: request.temperature,
    providerOptions: composeAiSdkProviderOptions(request, context),
  }
  const payload = { messages, ...settings }
  // OpenAI refuses to force JSON where no message speaks of it, and a plan gets the system prompt apart from the messages.
  const wantsJson = request.responseFormat === 'json' && routingProviderId !== 'openai-codex'
  recordProviderRequestCapture({ stage: 'ai_sdk_prompt', request, payload, promptCache, secrets })
  return streamText({
    // Whatever is given as the prompt is checked, part by part. In a long conversation, that takes longer than all else.
    prompt: '',
    prepareStep: () => ({ messages }),
    model: wantsJson ? wrapLanguageModel({ model, middleware: jsonAnswer }) : model,
    ...settings,
    abortSignal: request.signal ? AbortSignal.any([request.signal, connection]) : connection,
    // Retries are up to the callers of the gateway.
    maxRetries: 0,
    // Failures are a part of the stream; the default would print them as well.
    onError() {},
    experimental_repairToolCall: repairMalformedToolCall,
    experimental_include: { requestBody: false },
  })
}

const jsonAnswer: LanguageModelV3Middleware = {
  specificationVersion: 'v3',
  async transformParams({ params }) {
    return { ...params, responseFormat: { type: 'json' } }
  },
}

/** Limits how long the provider may say nothing. A long answer is no failure, and a slow reader is not its fault. */
function limitSilence<Part>(parts: AsyncIterable<Part>, limitMs: number | undefined): AsyncIterable<Part> {
  if (!limitMs) return parts
  const message = `The request timed out: the provider said nothing for ${limitMs / 1_000} seconds.`
  const iterator = parts[Symbol.asyncIterator]()
  return {
    [Symbol.asyncIterator]: () => ({ next: () => withTimeout(iterator.next(), limitMs, message) }),
  }
}

/** Keeps a failed answer's promises, which nobody waits for, from ending the process. */
function suppressDanglingStreamPromises(result: object = {}): void {
  const keys = ['steps', 'totalUsage', 'finishReason', 'rawFinishReason', 'usage', 'providerMetadata']
  for (const key of [...keys, ...Object.keys(result)]) {
    try {
      const value: unknown = Reflect.get(result, key)
      if (value instanceof Promise) value.catch(() => {})
    } catch {
      // A value that cannot be read leaves nothing behind.
    }
  }
}
