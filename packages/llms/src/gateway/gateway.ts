/*
 * Holds one table of model providers and turns requests into calls on them. A provider is built on
 * first use from a registration and a configuration, then kept under its normalized id for later
 * requests and for `prepare`. `stream` hands `streamAnswer` a function instead of a finished call,
 * so a failed lookup surfaces through the answer and not at the call to `stream`. Agent models
 * created here share this gateway and with it the table, until `dispose` empties it.
 */
import type { AgentModelEvent, EngineLogger, TelemetryService } from '@loomdesk/engine-shared'
import { isChatGptPlan } from '../config/index.ts'
import type { GatewayProviderConfig, GatewayRequest } from '../request/index.ts'
import { type GatewayModelDefaults, GatewayModelAdapter, type GatewayModelSelection } from './modelAdapter.ts'
import { resolveClient, resolveFactory } from './modules/index.ts'
import { Provider } from './provider.ts'
import { normalizeProviderId } from './providerId.ts'
import { findBuiltinRegistration, type ProviderRegistration } from './registration.ts'
import { measureRequest, resolveGatewayRequestMaxTokens } from './requestSize.ts'
import { type ModelCall, streamAnswer } from './streamAnswer.ts'

export interface GatewayOptions {
  /** The connections that were configured. Built-in providers that need no key work without one. */
  providerConfigs: readonly GatewayProviderConfig[]
  fetch?: typeof fetch
  logger?: EngineLogger
  telemetry?: TelemetryService
}

/** One way to the models of all providers. */
export interface Gateway {
  /** Adds a provider. One of the same id no longer gets new requests. */
  registerProvider(registration: ProviderRegistration): void
  /** Readies a provider for one of its models. */
  prepare(selection: { providerId: string; modelId: string }): Promise<void>
  /** Sends a request once its answer is read. The "finish" event comes last; what is wrong with the request is thrown. */
  stream(request: GatewayRequest): AsyncIterable<AgentModelEvent>
  createAgentModel(selection: GatewayModelSelection, defaults?: GatewayModelDefaults): GatewayModelAdapter
  /** Releases all providers and everything that they started. */
  dispose(): Promise<void>
}

export function createGateway(options: GatewayOptions): Gateway {
  // Where two configurations normalize to the same id, the later one stands.
  const configs = new Map(options.providerConfigs.map((config) => [normalizeProviderId(config.providerId), config]))
  const registrations = new Map<string, ProviderRegistration>()
  const providers = new Map<string, Provider>()
  // Providers that lost their id to a newer registration. An answer may still be running on them,
  // so they stay open until `dispose`.
  const replaced: Provider[] = []

  function findProvider(name: string): Provider {
    const id = normalizeProviderId(name)
    let provider = providers.get(id)
    if (!provider) {
      const config = configs.get(id) ?? { providerId: id }
      // A registered provider goes before a built-in one of the same id, and a bare endpoint comes
      // last. `describeEndpoint` may throw, which happens before anything is stored, so a failed
      // lookup leaves no entry behind.
      const registration = registrations.get(id) ?? findBuiltinRegistration(id) ?? describeEndpoint(id, config)
      provider = new Provider(registration, { ...config, fetch: config.fetch ?? options.fetch })
      providers.set(id, provider)
    }
    return provider
  }

  async function prepareCall(request: GatewayRequest): Promise<ModelCall> {
    const provider = findProvider(request.providerId)
    const model = provider.findModel(request.modelId)
    const size = measureRequest(request, model.contextWindow)
    const maxTokens = resolveGatewayRequestMaxTokens({
      requestedMaxTokens: request.maxTokens,
      model,
      estimatedInputTokens: size.inputTokens,
      uncertainTokens: size.uncertainTokens,
    })
    const { id: providerId } = provider.manifest
    // A plan's service refuses both.
    const limits = isChatGptPlan(provider.config) ? { maxTokens: undefined, temperature: undefined } : { maxTokens }
    // `limits` is spread last and so replaces the caller's values: under a plan, a request for 500
    // tokens at temperature 0.2 goes on with both undefined. Otherwise just the token limit is
    // replaced, and the temperature stays.
    return {
      module: await provider.open(),
      request: { ...request, providerId, modelId: model.id, ...limits },
      size,
      context: { provider: provider.manifest, config: provider.config, model },
      secrets: provider.secrets,
      logger: options.logger,
      telemetry: options.telemetry,
    }
  }

  const gateway: Gateway = {
    registerProvider(registration) {
      // The id is stored as it stands, while `findProvider` looks under a normalized one, so a
      // manifest has to carry the normalized spelling.
      const { id } = registration.manifest
      const former = providers.get(id)
      if (former) replaced.push(former)
      providers.delete(id)
      registrations.set(id, registration)
    },
    async prepare({ providerId, modelId }) {
      const module = await findProvider(providerId).open()
      await module.prepare?.(modelId)
    },
    stream: (request) => streamAnswer(() => prepareCall(request)),
    createAgentModel: (selection, defaults) => new GatewayModelAdapter(gateway, selection, defaults),
    async dispose() {
      // `splice` empties the list and `clear` the table before the first wait. A second `dispose`
      // therefore closes nothing twice, and a request that arrives meanwhile gets a new provider.
      const closings = [...replaced.splice(0), ...providers.values()].map((provider) => provider.dispose())
      providers.clear()
      // Waits for every provider even when one fails, where `Promise.all` would reject at the
      // first failure.
      const results = await Promise.allSettled(closings)
      const failures: unknown[] = results.flatMap((result) => (result.status === 'rejected' ? [result.reason] : []))
      if (failures.length === 1) throw failures[0]
      if (failures.length > 1) throw new AggregateError(failures, 'Some model providers could not be closed.')
    },
  }
  return gateway
}

/** A provider of which nothing is known but its address. */
function describeEndpoint(id: string, { baseUrl, defaultModelId = '' }: GatewayProviderConfig): ProviderRegistration {
  if (!baseUrl) throw new Error(`There is no provider "${id}".`)
  return {
    manifest: { id, name: id, defaultModelId, models: [], client: resolveClient(id), api: baseUrl },
    defaults: {},
    createProvider: resolveFactory(id),
  }
}
