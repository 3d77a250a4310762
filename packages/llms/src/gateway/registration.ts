/*
 * Works out what is needed to reach a provider: its manifest, its defaults and the factory of its
 * adapter. Built-in providers are looked up directly. Others are resolved from a registered
 * collection, or as an alias that borrows everything from the built-in provider it routes to.
 * Catalogue models are turned into the gateway's form on the way, under the id that was asked for.
 */
import type { ModelInfo, ProviderConfig } from '@loomdesk/engine-shared'
import { TARVO_PASS_PROVIDER_ID } from '../catalog/index.ts'
import { CHATGPT_PLAN } from '../config/index.ts'
import {
  BUILTIN_PROVIDER_MAP,
  getProviderCollectionSync,
  type ModelCollection,
  type ProviderDefaults,
} from '../providers/index.ts'
import type { GatewayModelDefinition, ProviderManifest } from '../request/index.ts'
import { cloneManifest, mergeProviderMetadata } from './manifests.ts'
import {
  createChatGptPlanProvider,
  createLocalServerProvider,
  createOcaProvider,
  createTarvoProvider,
  type ProviderModuleFactory,
  resolveClient,
  resolveFactory,
} from './modules/index.ts'
import { normalizeProviderId } from './providerId.ts'

/** For built-in providers that share an adapter with others, and are reached in a way of their own. */
const OWN_FACTORIES = new Map<string, ProviderModuleFactory>([
  ['ollama', createLocalServerProvider],
  ['lmstudio', createLocalServerProvider],
  [CHATGPT_PLAN, createChatGptPlanProvider],
  ['tarvo', createTarvoProvider],
  [TARVO_PASS_PROVIDER_ID, createTarvoProvider],
  ['oca', createOcaProvider],
])

/** What the gateway needs in order to reach a provider. */
export interface ProviderRegistration {
  /**
   * May be the very object that the built-in map holds, so it has to be copied before anything in
   * it is changed.
   */
  manifest: ProviderManifest
  /** Used for what the configuration leaves open. */
  defaults: ProviderDefaults
  /**
   * Receives the configuration laid over the defaults, together with the manifest.
   */
  createProvider: ProviderModuleFactory
}

/**
 * A factory of the provider's own goes first, since resolveFactory would choose by id and
 * transport alone. The manifest and the defaults are passed on without a copy.
 */
export function findBuiltinRegistration(providerId: string): ProviderRegistration | undefined {
  const builtin = BUILTIN_PROVIDER_MAP.get(providerId)
  if (!builtin) return undefined
  const { manifest, defaults } = builtin
  const createProvider = OWN_FACTORIES.get(providerId) ?? resolveFactory(providerId, builtin)
  return { manifest, defaults, createProvider }
}

/** The registration that a provider needs in addition to the built-in ones. */
export async function resolveProviderRegistration(config: ProviderConfig): Promise<ProviderRegistration | undefined> {
  return resolveProviderRegistrationSync(config)
}

/**
 * The providerId is the name the result carries, and the routed id tells whose behaviour it takes.
 * Undefined means that the built-in registration is enough, or that neither id is known.
 */
export function resolveProviderRegistrationSync(config: ProviderConfig): ProviderRegistration | undefined {
  const providerId = normalizeProviderId(config.providerId)
  const routedId = normalizeProviderId(config.routingProviderId ?? config.providerId)
  // Both ids are normalized by now, so "openai" and "openai-native" count as the same provider. A
  // built-in id that is routed elsewhere goes on.
  if (BUILTIN_PROVIDER_MAP.has(providerId) && providerId === routedId) return undefined

  const builtin = findBuiltinRegistration(routedId)
  // The provider's own collection comes before that of the provider it routes to. Either way the
  // result is registered under providerId.
  const collection = getProviderCollectionSync(providerId) ?? getProviderCollectionSync(routedId)
  if (collection) return registerCollection(providerId, routedId, collection, config.clientType, builtin)
  if (!builtin || routedId === providerId) return undefined
  // With no collection, an alias of a built-in provider is left. For "work" routed to "anthropic",
  // the copy and its models get the id "work", while the defaults and the factory stay those of
  // "anthropic".
  const manifest = cloneManifest(builtin.manifest)
  const models = manifest.models.map((model) => ({ ...model, providerId }))
  return { ...builtin, manifest: { ...manifest, id: providerId, models } }
}

/**
 * The collection's address and key variable win over the built-in defaults, but the client and the
 * factory of a built-in provider win over the collection's. Models of the routed provider come
 * first, and a model of the collection under the same key replaces the whole entry.
 */
function registerCollection(
  providerId: string,
  routedId: string,
  { provider, models }: ModelCollection,
  clientType: string | undefined,
  builtin: ProviderRegistration | undefined,
): ProviderRegistration {
  const { name, description, defaultModelId, baseUrl, env, protocol } = provider
  // Matters only where no built-in provider stands behind the routed id. The configured client
  // type then goes before the collection's client.
  const transport = { client: clientType ?? provider.client, protocol }
  return {
    manifest: {
      id: providerId,
      name,
      description,
      defaultModelId,
      models: Object.values({ ...getProviderCollectionSync(routedId)?.models, ...models }).map((model) =>
        toGatewayModelDefinition(providerId, model),
      ),
      client: builtin?.manifest.client ?? resolveClient(routedId, transport),
      api: baseUrl ?? builtin?.manifest.api,
      apiKeyEnv: env,
      metadata: mergeProviderMetadata(builtin?.manifest.metadata, provider.metadata),
    },
    defaults: {
      ...builtin?.defaults,
      baseUrl: baseUrl ?? builtin?.defaults.baseUrl,
      apiKeyEnv: env ?? builtin?.defaults.apiKeyEnv,
    },
    createProvider: builtin?.createProvider ?? resolveFactory(routedId, transport),
  }
}

/**
 * The model gets the id of the provider it is registered for, even if it comes from the collection
 * of the routed one.
 */
function toGatewayModelDefinition(providerId: string, model: ModelInfo): GatewayModelDefinition {
  return { ...toGatewayModel(model), providerId }
}

/** A catalogue's model as the gateway knows it. The price windows go with the price, since a turn costs what its hour costs. */
export function toGatewayModel(model: ModelInfo): Omit<GatewayModelDefinition, 'providerId'> {
  const { id, name = id, description, contextWindow, maxInputTokens, maxTokens, capabilities } = model
  const { family, pricing, pricingWindows, status, releaseDate, metadata } = model
  // The model's own metadata is spread last, so an entry such as "family" in it wins over the
  // field of that name.
  return {
    id,
    name,
    description,
    contextWindow,
    maxInputTokens,
    maxOutputTokens: maxTokens,
    capabilities: toGatewayCapabilities(capabilities),
    metadata: { family, pricing, pricingWindows, status, releaseDate, ...metadata },
  }
}

/**
 * A name that is not listed here, such as "streaming", is turned into "text" below.
 */
const GATEWAY_CAPABILITIES: ReadonlyMap<string, string> = new Map([
  ['tools', 'tools'],
  ['reasoning', 'reasoning'],
  ['prompt-cache', 'prompt-cache'],
  ['images', 'images'],
  ['audio', 'audio'],
  ['structured_output', 'structured-output'],
])

/** Every model with known capabilities can do text. Without any, nothing is known. */
export function toGatewayCapabilities(capabilities: readonly string[] = []): string[] | undefined {
  if (capabilities.length === 0) return undefined
  // The set drops repeats and keeps the first place of each name: "streaming" and "tools" become
  // text, tools, text, and then text, tools.
  return [...new Set([...capabilities.map((name) => GATEWAY_CAPABILITIES.get(name) ?? 'text'), 'text'])]
}
