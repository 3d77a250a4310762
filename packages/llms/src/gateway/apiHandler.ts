/*
 * Connects a provider configuration to a model, through a handler that an extension registered or
 * else through a gateway of its own. Questions become gateway requests, and the gateway's events
 * either go out unchanged through `stream` or are turned into chunks by `createMessage`. Only the
 * latter asks again after a refused key. A provider's registration has to be in the gateway before
 * the first request, so both ways of building a handler see to that first.
 */
import { randomBytes } from 'node:crypto'
import {
  type AgentModelEvent,
  type AgentModelRequest,
  type FinishEvent,
  followKeys,
  type HandlerStream,
  type HandlerStreamChunk,
  messagesToAgentMessages,
  type ModelHandler,
  type ModelInfo,
  type ProviderConfig,
  type ProviderMessage,
  type ReasoningDeltaEvent,
  type ToolCallDeltaEvent,
  type ToolDescription,
} from '@loomdesk/engine-shared'
import type { GatewayRequest } from '../request/index.ts'
import { getRegisteredHandlerAsync, hasRegisteredHandler } from './customHandlers.ts'
import { createGateway, type Gateway } from './gateway.ts'
import { buildGatewayConfig, buildGatewayRequest, resolveModelInfo, withNormalizedProviderId } from './gatewayConfig.ts'
import { normalizeProviderId } from './providerId.ts'
import { resolveProviderRegistration, resolveProviderRegistrationSync } from './registration.ts'

/** Connects to the model of a provider configuration. */
export async function createHandlerAsync(config: ProviderConfig): Promise<ModelHandler> {
  // This comes first, because the registered handlers are looked up by the id that results.
  const normalized = withNormalizedProviderId(config)
  const { providerId } = normalized
  const custom = hasRegisteredHandler(providerId) && (await getRegisteredHandlerAsync(providerId, normalized))
  // Reached when nothing is registered for the id, and also when the registered factory declined
  // this model.
  return custom || createGatewayApiHandlerAsync(normalized)
}

async function createGatewayApiHandlerAsync(given: ProviderConfig): Promise<GatewayApiHandler> {
  // `resolve` and `renew` have to come from the same call, since renewing depends on which key was
  // handed out last.
  const keys = given.apiKeyResolver && followKeys(given.apiKeyResolver)
  const config = { ...given, apiKeyResolver: keys?.resolve }
  const gateway = createConfiguredGateway(config)
  const registration = await resolveProviderRegistration(config)
  if (registration) gateway.registerProvider(registration)
  return new GatewayApiHandler(config, gateway, keys?.renew)
}

/** A connection to one model over a gateway, which it owns. */
export class GatewayApiHandler implements Required<ModelHandler> {
  readonly #config: ProviderConfig
  readonly #gateway: Gateway
  readonly #renewKey: (() => Promise<unknown>) | undefined
  /**
   * Read whenever `getMessages` builds a request, so a change affects later requests and not one
   * already built.
   */
  #signal: AbortSignal | undefined

  /** `renewKey` gets another key than that of the last request. */
  constructor(config: ProviderConfig, gateway?: Gateway, renewKey?: () => Promise<unknown>) {
    this.#config = config
    this.#renewKey = renewKey
    this.#signal = config.abortSignal
    this.#gateway = gateway ?? createConfiguredGateway(config)
    // Whoever passes a gateway has already registered the provider with it, as
    // `createGatewayApiHandlerAsync` does after its asynchronous lookup.
    if (gateway) return
    const registration = resolveProviderRegistrationSync(config)
    if (registration) this.#gateway.registerProvider(registration)
  }

  createMessage(
    systemPrompt: string,
    messages: readonly ProviderMessage[],
    tools?: readonly ToolDescription[],
  ): HandlerStream {
    const request = this.getMessages(systemPrompt, messages, tools)
    // Eight bytes give 11 base64url characters, of which 10 are kept. All chunks of the answer
    // carry this id.
    const id = `gw_${randomBytes(8).toString('base64url').slice(0, 10)}`
    // An arrow function, because `this` inside the generator method below is the returned object
    // and not the handler.
    const ask = () => this.#ask(request)
    return {
      id,
      // Nothing is sent until someone iterates, and iterating a second time asks the model again
      // with the same request.
      async *[Symbol.asyncIterator]() {
        for await (const event of ask()) {
          const chunk = toApiStreamChunk(id, event)
          if (chunk) yield chunk
        }
      },
    }
  }

  /** Whoever asks a single question has nobody who would ask again when its key is refused. */
  async *#ask(request: GatewayRequest): AsyncGenerator<AgentModelEvent, void> {
    let hasBegun = false
    for await (const event of this.#gateway.stream(request)) {
      // Asking again is possible only while nothing has been passed on, or the reader would get
      // the beginning of an answer twice. So a 401 that follows any other event goes through as it
      // is.
      if (event.type === 'finish' && event.status === 401 && !hasBegun && this.#renewKey) {
        await this.#renewKey()
        // These events are passed on without a look at their status, so a second 401 reaches the
        // reader and there is no third attempt.
        yield* this.#gateway.stream(request)
        return
      }
      hasBegun = true
      yield event
    }
  }

  getMessages(
    systemPrompt: string,
    messages: readonly ProviderMessage[],
    tools?: readonly ToolDescription[],
  ): GatewayRequest {
    const agentMessages = messagesToAgentMessages(messages)
    return buildGatewayRequest(this.#config, { systemPrompt, messages: agentMessages, tools, signal: this.#signal })
  }

  stream(request: AgentModelRequest): AsyncIterable<AgentModelEvent> {
    // The signal from `setAbortSignal` is not added here, and a refused key is left to the caller.
    return this.#gateway.stream(buildGatewayRequest(this.#config, request))
  }

  getModel(): { id: string; info: ModelInfo } {
    return { id: this.#config.modelId ?? '', info: resolveModelInfo(this.#config) }
  }

  async prepare(): Promise<void> {
    const { providerId, modelId = '' } = this.#config
    // The constructor can be called directly with an id that was not normalized, so that is done
    // here.
    await this.#gateway.prepare({ providerId: normalizeProviderId(providerId), modelId })
  }

  setAbortSignal(signal: AbortSignal | undefined): void {
    this.#signal = signal
  }

  abort(): void {}

  async dispose(): Promise<void> {
    await this.#gateway.dispose()
  }
}

/** What an event of the gateway means to whoever reads a handler's stream. */
export function toApiStreamChunk(id: string, event: AgentModelEvent): HandlerStreamChunk | undefined {
  switch (event.type) {
    case 'text-delta':
      return { type: 'text', id, text: event.text }
    case 'reasoning-delta':
      return { type: 'reasoning', id, reasoning: event.text, ...readSignature(event), details: event.metadata?.details }
    case 'tool-call-delta':
      return toToolCallsChunk(id, event)
    case 'usage': {
      // The two main counts default to 0 for readers, the reasoning count gets another name, and
      // the other fields pass unchanged.
      const { inputTokens = 0, outputTokens = 0, reasoningTokenCount, ...rest } = event.usage
      return { type: 'usage', id, inputTokens, outputTokens, thoughtsTokenCount: reasoningTokenCount, ...rest }
    }
    case 'finish':
      return toDoneChunk(id, event)
    case 'provider-tool':
    // A tool that the provider ran itself has no chunk, and `createMessage` leaves out what is
    // undefined.
    default:
      return undefined
  }
}

function toToolCallsChunk(id: string, event: ToolCallDeltaEvent): HandlerStreamChunk {
  // `inputText` holds arguments as the model wrote them, even if they are no valid JSON. It wins
  // over `input` whenever it is present, even when empty.
  const { toolCallId, toolName, inputText, input, metadata } = event
  const signature = metadata?.thoughtSignature
  return {
    type: 'tool_calls',
    id,
    signature: typeof signature === 'string' ? signature : undefined,
    tool_call: { call_id: toolCallId, function: { id: toolCallId, name: toolName, arguments: inputText ?? input } },
  }
}

function toDoneChunk(id: string, { reason, error, status, retryAfterMs }: FinishEvent): HandlerStreamChunk {
  // An answer that hit the token limit is still a success, and this field alone tells that it is
  // incomplete.
  const incompleteReason = reason === 'max-tokens' ? ('max_tokens' as const) : undefined
  return { type: 'done', id, success: reason !== 'error', error, status, retryAfterMs, incompleteReason }
}

function readSignature({ metadata }: ReasoningDeltaEvent): { signature?: string } {
  // `thoughtSignature` is preferred when both are strings. Values of other types are skipped, so
  // the result may be undefined.
  const signature = [metadata?.thoughtSignature, metadata?.signature].find((value) => typeof value === 'string')
  return { signature }
}

function createConfiguredGateway(config: ProviderConfig): Gateway {
  const { fetch, logger, extensionContext } = config
  // A logger in the configuration itself wins over that of the extension context.
  return createGateway({
    providerConfigs: [buildGatewayConfig(config)],
    fetch,
    logger: logger ?? extensionContext?.logger,
    telemetry: extensionContext?.telemetry,
  })
}
