import {
  type AgentModel,
  followKeys,
  type ModelHandler,
  type ModelInfo,
  type ProviderConfig,
  type StructuredError,
  withoutUndefined,
} from '@loomdesk/engine-shared'
import { createAgentModelFromApiHandler, ReliabilityExecutor, wrapAgentModelWithReliability } from '../model/index.ts'
import type { AgentConfig } from './agentConfig.ts'
import { settleAll, throwFailures } from './failures.ts'

/** Connects to the model of a provider configuration. */
export type CreateModelHandler = (config: ProviderConfig) => Promise<ModelHandler>

export interface RetryNotice {
  providerId: string
  attempt: number
  maxAttempts: number
  delayMs: number
  error: StructuredError
}

/** A session's connection to its model. */
export interface SessionModel extends AgentModel {
  /** What is known of the model. The provider may tell it only once it is connected. */
  getInfo(): ModelInfo | undefined
  /** Like `getInfo`, but connects first if need be. A connection that fails is reported by the first request. */
  readInfo(): Promise<ModelInfo | undefined>
  dispose(): Promise<void>
}

interface SessionModelsOptions {
  createHandler: CreateModelHandler
  executor?: ReliabilityExecutor
  /** Told of every request that will be made again. */
  onRetry: (notice: RetryNotice) => void
}

/** The models that a session has opened. Each stays open until the session closes, since a run may still use it. */
export class SessionModels {
  readonly #createHandler: CreateModelHandler
  readonly #executor: ReliabilityExecutor
  readonly #onRetry: (notice: RetryNotice) => void
  readonly #modelsToClose = new Set<SessionModel>()
  #current: SessionModel | undefined

  constructor({ createHandler, executor = new ReliabilityExecutor(), onRetry }: SessionModelsOptions) {
    this.#createHandler = createHandler
    this.#executor = executor
    this.#onRetry = onRetry
  }

  /** The model of the current connection. */
  open(config: AgentConfig): SessionModel {
    if (!this.#current) {
      this.#current = this.#connect(config)
      this.#modelsToClose.add(this.#current)
    }
    return this.#current
  }

  /** The connection has changed, so the next run gets another model. */
  invalidateModel(): void {
    this.#current = undefined
  }

  /** Models that could not be closed are tried again the next time. */
  async closeModels(): Promise<void> {
    const closings = [...this.#modelsToClose].map(async (model) => {
      await model.dispose()
      this.#modelsToClose.delete(model)
    })
    throwFailures(await settleAll(closings), 'Failed to dispose session models.')
  }

  #connect(config: AgentConfig): SessionModel {
    const { providerId, modelId, knownModels } = config
    const { apiKeyResolver, ...connection } = buildHandlerConfig(config)
    const keys = apiKeyResolver && followKeys(apiKeyResolver)
    const handlerConfig = { ...connection, apiKeyResolver: keys?.resolve }
    let info = knownModels?.[modelId]
    let handler: Promise<ModelHandler> | undefined

    const openHandler = async () => {
      handler ??= this.#createHandler(handlerConfig)
      try {
        const opened = await handler
        info ??= opened.getModel?.().info
        return opened
      } catch (error) {
        handler = undefined
        throw error
      }
    }
    const model = wrapAgentModelWithReliability(createAgentModelFromApiHandler(openHandler), {
      // Many services are of one type, and only one of them may be in trouble.
      providerId: handlerConfig.accountId ?? handlerConfig.baseUrl ?? providerId,
      modelId,
      effort: config.reasoningEffort,
      executor: this.#executor,
      refreshCredentials: keys?.renew,
      credentialsId: handlerConfig.accountId ?? config.sessionId,
      onRetryAttempt: (attempt, maxAttempts, delayMs, error) => {
        this.#onRetry({ providerId, attempt, maxAttempts, delayMs, error })
      },
    })
    return {
      stream: (request) => model.stream(request),
      getInfo: () => info,
      async readInfo() {
        if (!info) await openHandler().catch(() => {})
        return info
      },
      async dispose() {
        const opened = await handler?.catch(() => undefined)
        await opened?.dispose?.()
      },
    }
  }
}

/** The session's own choices, laid over the rest of the connection. */
export function buildHandlerConfig(config: AgentConfig): ProviderConfig {
  const { providerId, providerConfig, logger, telemetry } = config
  const base = providerConfig?.providerId === providerId ? providerConfig : undefined
  const choices: ProviderConfig = {
    providerId,
    modelId: config.modelId,
    apiKey: config.apiKey,
    apiKeyResolver: config.apiKeyResolver,
    baseUrl: config.baseUrl,
    headers: config.headers,
    routingProviderId: config.routingProviderId,
    accountId: config.accountId,
    knownModels: config.knownModels,
    thinking: config.thinking,
    reasoningEffort: config.reasoningEffort,
    thinkingBudgetTokens: config.thinkingBudgetTokens,
    fastMode: config.fastMode,
    temperature: config.temperature,
    maxOutputTokens: config.maxTokensPerTurn,
    timeoutMs: config.apiTimeoutMs,
    cacheScopeId: config.sessionId,
    logger,
    extensionContext: (logger || telemetry) && { ...base?.extensionContext, logger, telemetry },
  }
  return { ...base, ...withoutUndefined(choices) }
}
