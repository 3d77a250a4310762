// The door of the model gateway.
export { getGeneratedProviderModels } from './catalog/index.ts'
export { createGateway, createHandlerAsync, setRateLimitSink, toGatewayCapabilities } from './gateway/index.ts'
export { startLocalOAuthServer } from './oauth/index.ts'
export {
  BUILTIN_SPECS,
  getBuiltinProviderModels,
  getImmutableModelContext,
  getModelsForProvider,
} from './providers/index.ts'
