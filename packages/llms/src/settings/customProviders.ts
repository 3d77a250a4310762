/*
 * Turns entries of the models file and of the saved settings into registrations with the provider
 * registry. An entry of the file that has its own address is also remembered in a module-level
 * map, and a settings entry is merged with what that map holds. The models file therefore has to
 * be loaded first, or its names, models and client are missing from the merge. Both ways share the
 * helpers that replace unknown protocols and clients with defaults.
 */
import { type ModelInfo, withoutUndefined } from '@loomdesk/engine-shared'
import { getGeneratedModelsForProvider, type ModelMap } from '../catalog/index.ts'
import type { SavedProviderSettings } from '../config/providerSettings.ts'
import {
  inferClient,
  isBuiltInProviderId,
  type ModelCollection,
  type ProviderClient,
  type ProviderProtocol,
  registerCustomModels,
  registerProvider,
} from '../providers/index.ts'
import { readModelsFileSync, type StoredModel, type StoredProviderEntry } from './modelsFile.ts'
import { resolveModelsRegistryPath } from './settingsPaths.ts'

/**
 * A path in this set is not read again, so later edits to that file take effect only in a new
 * process.
 */
const LOADED_MODELS_REGISTRY_PATHS = new Set<string>()

/** What the models file says of providers. What the settings say is laid over it, and may change. */
const declaredProviders = new Map<string, ModelCollection>()

/**
 * A name outside these two sets counts as not declared, so a typing error in the file leads to a
 * default instead of a failure.
 */
const PROTOCOLS = new Set<string>(['openai-responses', 'openai-chat', 'anthropic', 'gemini'])
const CLIENTS = new Set<string>([
  'openai',
  'anthropic',
  'gemini',
  'vertex',
  'bedrock',
  'ai-sdk-community',
  'openai-compatible',
] satisfies ProviderClient[])

/** Makes the providers and models of the models file known, once in a process. */
export function ensureCustomProvidersLoadedSync(manager: { getFilePath(): string }): void {
  const path = resolveModelsRegistryPath(manager.getFilePath())
  if (LOADED_MODELS_REGISTRY_PATHS.has(path)) return
  for (const [id, entry] of Object.entries(readModelsFileSync(path).providers)) registerCustomProvider(id, entry)
  // Marked only after the loop, so that an exception while registering leaves the path open for
  // another try.
  LOADED_MODELS_REGISTRY_PATHS.add(path)
}

export function registerCustomProvider(providerId: string, { provider, models = {} }: StoredProviderEntry): void {
  const fallback = toModelCapabilities(provider?.capabilities)
  const infos: ModelMap = {}
  for (const [key, model] of Object.entries(models)) {
    // A blank id gives way to the key, so `b: { id: ' ' }` is stored as `b`. If the key is blank
    // as well, the model is dropped.
    const id = model.id?.trim() || key.trim()
    if (id) infos[id] = toStoredModelInfo(id, model, fallback)
  }
  const baseUrl = provider?.baseUrl?.trim()
  // Whoever names no address, or a built-in provider, only adds models.
  if (!baseUrl || isBuiltInProviderId(providerId)) {
    registerCustomModels(providerId, infos)
    return
  }
  // Only models of a provider with its own address get this status; those added to an existing
  // provider have already left above.
  for (const info of Object.values(infos)) info.status = 'active'
  const protocol = resolveProviderProtocol(provider?.protocol)
  // The default model is the declared one, else the first listed, else the word 'default', so a
  // provider without models can still be registered.
  const collection: ModelCollection = {
    provider: withoutUndefined({
      id: providerId,
      name: provider?.name?.trim() || titleCaseFromId(providerId),
      protocol,
      client: resolveProviderClient(provider?.client, protocol),
      baseUrl,
      modelsSourceUrl: provider?.modelsSourceUrl,
      defaultModelId: provider?.defaultModelId?.trim() || Object.keys(infos)[0] || 'default',
      capabilities: toProviderCapabilities(provider?.capabilities),
      source: 'file',
    }),
    models: infos,
  }
  // Settings registered later replace the registry's entry but not this one, so each merge starts
  // from the file and not from earlier settings.
  declaredProviders.set(providerId, collection)
  registerProvider(collection)
}

/** Makes a provider known that a person has only entered in the settings: with an address of its own and a model. */
export function registerProviderSettingsProvider(settings: SavedProviderSettings): void {
  const [id, baseUrl, model] = [settings.provider, settings.baseUrl, settings.model].map((text) => text?.trim())
  if (!id || !baseUrl || isBuiltInProviderId(id)) return
  const { provider: known, models: knownModels } = declaredProviders.get(id) ?? {}
  // The later spread wins: a model from the file replaces a generated one with the same id.
  const models = { ...getGeneratedModelsForProvider(id), ...knownModels }
  if (model) {
    const capabilities = toModelCapabilities(settings.capabilities)
    // The known entry is spread last, so the name and capabilities it already has win over those
    // from the settings.
    models[model] = { id: model, name: model, ...(capabilities.length > 0 && { capabilities }), ...models[model] }
  }
  const defaultModelId = model || Object.keys(models)[0]
  if (!defaultModelId) return
  const protocol = resolveProviderProtocol(settings.protocol ?? known?.protocol)
  // The file's client belongs to the file's protocol. Once the settings name a protocol, that
  // client is dropped and, unless the settings name one too, derived anew.
  const knownClient = settings.protocol === undefined ? known?.client : undefined
  registerProvider({
    provider: withoutUndefined({
      ...known,
      id,
      name: known?.name ?? titleCaseFromId(id),
      protocol,
      client: resolveProviderClient(settings.client ?? knownClient, protocol),
      baseUrl,
      defaultModelId,
      capabilities: toProviderCapabilities(settings.capabilities) ?? known?.capabilities,
      source: 'file',
    }),
    models,
  })
}

function toProviderCapabilities(declared: readonly string[] = []): string[] | undefined {
  // The result follows the order of this list, not of the declaration. An empty result becomes
  // undefined, which lets the caller fall back to the file's capabilities.
  const known = ['reasoning', 'prompt-cache', 'tools'].filter((capability) => declared.includes(capability))
  return known.length > 0 ? known : undefined
}

function toModelCapabilities(declared: readonly string[] = []): string[] {
  const known = ['streaming', 'tools', 'reasoning', 'prompt-cache'].filter((name) => declared.includes(name))
  // The declared word 'vision' stands for two capabilities: ['vision', 'tools'] gives ['tools',
  // 'images', 'files'].
  return declared.includes('vision') ? [...known, 'images', 'files'] : known
}

function toStoredModelInfo(id: string, model: StoredModel, fallback: readonly string[] = []): ModelInfo {
  const { name, maxTokens, contextWindow, maxInputTokens, supportsVision, supportsAttachments } = model
  // A model's own list replaces the provider's, even when it is empty. The flags below only add to
  // it; a flag set to false removes nothing.
  const capabilities = new Set(model.capabilities ?? fallback)
  if (supportsVision) capabilities.add('images')
  if (supportsAttachments) capabilities.add('files')
  if (model.supportsReasoning) capabilities.add('reasoning')
  return withoutUndefined({
    id,
    name: name ?? id,
    maxTokens,
    contextWindow,
    maxInputTokens,
    capabilities: capabilities.size > 0 ? [...capabilities] : undefined,
  })
}

function resolveProviderProtocol(declared: string | undefined): ProviderProtocol {
  return isProtocol(declared) ? declared : 'openai-chat'
}

function resolveProviderClient(declared: string | undefined, protocol: ProviderProtocol): ProviderClient {
  if (isClient(declared)) return declared
  // These two protocols have a client of the same name; for the others the registry infers one.
  const speaksOwnLanguage = protocol === 'anthropic' || protocol === 'gemini'
  return speaksOwnLanguage ? protocol : inferClient({ protocol, family: 'openai-compatible' })
}

function isProtocol(name: string | undefined): name is ProviderProtocol {
  return name !== undefined && PROTOCOLS.has(name)
}

function isClient(name: string | undefined): name is ProviderClient {
  return name !== undefined && CLIENTS.has(name)
}

function titleCaseFromId(id: string): string {
  // 'my-server' becomes 'My Server'. The filter drops the empty pieces that leading or trailing
  // separators leave.
  const words = id.split(/[-_\s]+/).filter(Boolean)
  return words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join(' ')
}
