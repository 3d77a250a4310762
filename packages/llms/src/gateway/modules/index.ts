export { createLocalServerProvider } from './openAiCompatible.ts'
export { type ProviderModule, type ProviderModuleFactory, resolveApiKey } from './providerModule.ts'
export { joinReasoningDetails } from './reasoningDetails.ts'
export { resolveClient, resolveFactory } from './resolveFactory.ts'
