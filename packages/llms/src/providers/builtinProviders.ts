/*
 * Turns each built-in spec into the two shapes that the rest of the engine reads: a collection of
 * provider and models, and a manifest for the gateway. A manifest is made from a collection, so
 * both agree on models, default model and client. Protocol and client are taken from the spec
 * where it names them and otherwise inferred from its family. List and map are filled once, when
 * the module loads, which works because the functions they call are hoisted declarations.
 */
import {
  fallbackModelInfo,
  getGeneratedModelsForProvider,
  modelInfoToGateway,
  resolveProviderModelCatalogKeys,
  type ModelMap,
} from '../catalog/index.ts'
import type { ProviderManifest } from '../request/index.ts'
import { BUILTIN_SPECS } from './builtinSpecs.ts'
import type {
  BuiltinProvider,
  ModelCollection,
  ProviderClient,
  ProviderInfo,
  ProviderProtocol,
  ProviderSpec,
} from './providerSpec.ts'

const DEFAULT_MODEL_ID = 'default'

/**
 * The addresses in these collections are those read at load. Only the getter in the map below asks
 * the spec again.
 */
export const BUILTIN_PROVIDER_COLLECTION_LIST: readonly ModelCollection[] = BUILTIN_SPECS.map(toModelCollection)

export const BUILTIN_PROVIDER_MAP: ReadonlyMap<string, BuiltinProvider> = new Map(
  BUILTIN_SPECS.map((spec) => [
    spec.id,
    {
      manifest: toManifest(spec),
      defaults: {
        // A getter, since some addresses come from environment variables.
        get baseUrl() {
          return spec.defaults?.baseUrl
        },
        apiKeyEnv: spec.apiKeyEnv,
      },
      client: spec.client ?? inferClient(spec),
      protocol: spec.protocol ?? inferProtocol(spec),
    },
  ]),
)

export function toModelCollection(spec: ProviderSpec): ModelCollection {
  // The models come first because the default model may have to be taken from them: the spec's own
  // default, else the first listed id, else "default". An empty string counts as no default.
  const models = getModels(spec)
  const { id, name, description, modelsSourceUrl, capabilities, metadata } = spec
  const provider: ProviderInfo = {
    id,
    name,
    description,
    protocol: spec.protocol ?? inferProtocol(spec),
    client: spec.client ?? inferClient(spec),
    baseUrl: spec.defaults?.baseUrl,
    modelsSourceUrl,
    defaultModelId: spec.defaultModelId || Object.keys(models)[0] || DEFAULT_MODEL_ID,
    capabilities,
    env: spec.apiKeyEnv && [...spec.apiKeyEnv],
    source: 'system',
    metadata,
  }
  return { provider, models }
}

export function toManifest(spec: ProviderSpec): ProviderManifest {
  const { provider, models } = toModelCollection(spec)
  const definitions = Object.values(models).map((info) => modelInfoToGateway(spec.id, info))
  const { defaultModelId } = provider
  // Keeps the manifest's list from being empty. A spec without models or default gets one text
  // model whose id and name are "default".
  const anyModel = { id: defaultModelId, name: defaultModelId, providerId: spec.id, capabilities: ['text'] }
  return {
    id: spec.id,
    name: spec.name,
    description: spec.description,
    defaultModelId,
    models: definitions.length > 0 ? definitions : [anyModel],
    capabilities: spec.capabilities,
    env: spec.env ?? ['browser', 'node'],
    client: provider.client,
    api: spec.defaults?.baseUrl,
    apiKeyEnv: spec.apiKeyEnv,
    docsUrl: spec.docsUrl,
    metadata: spec.metadata,
  }
}

export function inferProtocol({ client, family }: Pick<ProviderSpec, 'client' | 'family'>): ProviderProtocol {
  // A named client outranks the family: family "anthropic" with client "openai" gives
  // "openai-responses". The counterpart below looks at the protocol in the same way, and neither
  // function calls the other, so there is no circle.
  if (client === 'openai') return 'openai-responses'
  switch (family) {
    case 'openai':
      return 'openai-responses'
    case 'anthropic':
    case 'bedrock':
      return 'anthropic'
    case 'google':
    case 'vertex':
    case 'gemini-cli':
      return 'gemini'
    default:
      return 'openai-chat'
  }
}

export function inferClient({ protocol, family }: Pick<ProviderSpec, 'protocol' | 'family'>): ProviderClient {
  if (protocol === 'openai-responses') return 'openai'
  switch (family) {
    case 'openai':
    case 'anthropic':
    case 'vertex':
    case 'bedrock':
      return family
    case 'google':
      return 'gemini'
    case 'mistral':
    case 'claude-code':
    case 'openai-codex':
    case 'opencode':
    case 'gemini-cli':
    case 'dify':
    case 'sap-ai-core':
      return 'ai-sdk-community'
    default:
      return 'openai-compatible'
  }
}

/** The first source that a spec names, else the generated table, else its default model alone. */
function getModels(spec: ProviderSpec): ModelMap {
  // A factory that returns an empty map still counts as an answer, so the generated table is not
  // consulted after it.
  const models = spec.modelsFactory?.() ?? findGeneratedModels(spec.modelsProviderId ?? spec.id)
  if (Object.keys(models).length > 0 || !spec.defaultModelId) return models
  return { [spec.defaultModelId]: fallbackModelInfo(spec.defaultModelId, spec) }
}

function findGeneratedModels(providerId: string): ModelMap {
  const candidates = resolveProviderModelCatalogKeys(providerId).map(getGeneratedModelsForProvider)
  // The order of the keys decides: the first one with at least one model wins, and models of
  // several keys are not merged.
  return candidates.find((models) => Object.keys(models).length > 0) ?? {}
}
