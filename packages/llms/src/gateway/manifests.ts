import type {
  GatewayModelDefinition,
  GatewayProviderConfig,
  ProviderManifest,
  ProviderMetadata,
} from '../request/index.ts'

/** A copy whose lists and maps can be changed without reaching the original. */
export function cloneManifest(manifest: ProviderManifest): ProviderManifest {
  const { models, capabilities, env, apiKeyEnv, metadata } = manifest
  return {
    ...manifest,
    models: models.map((model) => ({ ...model })),
    capabilities: capabilities && [...capabilities],
    env: env && [...env],
    apiKeyEnv: apiKeyEnv && [...apiKeyEnv],
    metadata: metadata && { ...metadata },
  }
}

/** The models of a provider with those that were configured laid over them. */
export function mergeModels(
  manifest: ProviderManifest,
  config: Pick<GatewayProviderConfig, 'models'>,
): GatewayModelDefinition[] {
  const models = new Map(manifest.models.map((model) => [model.id, { ...model }]))
  for (const model of config.models ?? []) models.set(model.id, { ...model, providerId: manifest.id })
  return [...models.values()]
}

/** Lays metadata over other metadata. Their routes are joined. */
export function mergeProviderMetadata(
  base: ProviderMetadata | undefined,
  override: ProviderMetadata | undefined,
): ProviderMetadata | undefined {
  const merged = { ...base, ...override }
  if (base?.routing || override?.routing) merged.routing = { ...base?.routing, ...override?.routing }
  return Object.keys(merged).length > 0 ? merged : undefined
}
