// The door of the model gateway.
export { fetchLiveProviderModels, getLiveModelsCatalog, loadModelCatalog, MODEL_CATALOG_URL } from './catalog/index.ts'
export { deriveOpenAICodexAccountId } from './config/index.ts'
export {
  CONNECTION_OPTIONS,
  createGateway,
  createHandlerAsync,
  getLatestPromptCacheDiagnostic,
  getPromptCacheMetrics,
  registerHandler,
  setRateLimitSink,
  toGatewayCapabilities,
} from './gateway/index.ts'
export { buildProviderConfig } from './config/index.ts'
export { findSayableReasoning } from './options/index.ts'
export * from './oauth/index.ts'
export {
  BUILTIN_SPECS,
  getImmutableModelContext,
  getKnownModels,
  getModelsForProvider,
  registerCatalogModels,
} from './providers/index.ts'
export { isOwnHost } from './reasoning/index.ts'
export * from './settings/index.ts'
