/*
 * Lets the agent loop use one model of the gateway. Each call to `stream` joins the request with
 * the defaults given at construction, passes it to the gateway and hands the events on unchanged.
 * An error thrown on the way turns into a closing "finish" event. The adapter changes none of its
 * fields after construction, so calls do not affect each other through it.
 */
import {
  type AgentModel,
  type AgentModelEvent,
  type AgentModelOptions,
  type AgentModelRequest,
  formatError,
  type ReasoningRequest,
} from '@loomdesk/engine-shared'
import type { GatewayRequest } from '../request/index.ts'
import type { Gateway } from './gateway.ts'

/**
 * Compared exactly: "High" is not in the set, and `readReasoning` then leaves the effort out
 * without an error.
 */
const EFFORT_LEVELS = new Set(['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'])

export interface GatewayModelSelection {
  providerId: string
  modelId?: string
}

export type GatewayModelDefaults = Partial<
  Pick<GatewayRequest, 'tools' | 'temperature' | 'maxTokens' | 'metadata' | 'attribution' | 'reasoning' | 'signal'>
>

/** One model of the gateway, as the agent loop sees it. */
export class GatewayModelAdapter implements AgentModel {
  readonly #gateway: Pick<Gateway, 'stream' | 'dispose'>
  readonly #selection: GatewayModelSelection
  readonly #defaults: GatewayModelDefaults

  constructor(
    gateway: Pick<Gateway, 'stream' | 'dispose'>,
    selection: GatewayModelSelection,
    defaults: GatewayModelDefaults = {},
  ) {
    this.#gateway = gateway
    this.#selection = selection
    this.#defaults = defaults
  }

  async *stream(request: AgentModelRequest): AsyncGenerator<AgentModelEvent, void> {
    try {
      // The request is built inside the `try`, so a failure there is reported like one of the
      // gateway.
      yield* this.#gateway.stream(this.#toGatewayRequest(request))
    } catch (error) {
      // The agent loop expects every failure as the last event.
      yield { type: 'finish', reason: 'error', error: formatError(error) }
    }
  }

  async dispose(): Promise<void> {
    // Closes the whole gateway, including providers that other adapters of it use.
    await this.#gateway.dispose()
  }

  /**
   * Tools are the exception here: those of the defaults replace the request's, while elsewhere the
   * request goes first. `??` keeps a temperature of 0 from falling back to the default.
   */
  #toGatewayRequest(request: AgentModelRequest): GatewayRequest {
    const { systemPrompt, messages, tools, options = {}, signal, onToolCallBegun, onStopped } = request
    const { providerId, modelId = '' } = this.#selection
    const defaults = this.#defaults
    return {
      providerId,
      modelId,
      systemPrompt,
      messages,
      tools: defaults.tools ?? tools,
      temperature: options.temperature ?? defaults.temperature,
      maxTokens: options.maxTokens ?? defaults.maxTokens,
      fastMode: typeof options.fastMode === 'boolean' ? options.fastMode : undefined,
      metadata: mergeMaps(defaults.metadata, options.metadata),
      attribution: mergeMaps(defaults.attribution, options.attribution),
      reasoning: options.reasoning ?? readReasoning(options) ?? defaults.reasoning,
      signal: signal ?? defaults.signal,
      onToolCallBegun,
      onStopped,
    }
  }
}

/** The request knows more than the defaults. */
function mergeMaps<Value>(
  defaults: Record<string, Value> | undefined,
  own: Record<string, Value> | undefined,
): Record<string, Value> | undefined {
  // `{ a: 1, b: 1 }` with `{ b: 2 }` on top gives `{ a: 1, b: 2 }`. Two missing maps stay
  // undefined instead of becoming an empty one.
  return defaults || own ? { ...defaults, ...own } : undefined
}

function readReasoning(options: AgentModelOptions): ReasoningRequest | undefined {
  const { thinking, reasoningEffort, thinkingBudgetTokens } = options
  const reasoning: ReasoningRequest = {}
  if (typeof thinking === 'boolean') reasoning.enabled = thinking
  if (isReasoningEffortValue(reasoningEffort)) reasoning.effort = reasoningEffort
  if (typeof thinkingBudgetTokens === 'number') reasoning.budgetTokens = thinkingBudgetTokens
  // An empty result has to be undefined, or it would keep the default reasoning from being used.
  // `thinking: false` is not empty and overrides that default.
  return Object.keys(reasoning).length > 0 ? reasoning : undefined
}

function isReasoningEffortValue(value: unknown): value is string {
  return typeof value === 'string' && EFFORT_LEVELS.has(value)
}
