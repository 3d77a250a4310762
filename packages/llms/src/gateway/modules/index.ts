export { createAnthropicProvider } from './anthropic.ts'
export { createOpenAIProvider } from './openAi.ts'
export { createLocalServerProvider, createOpenAICompatibleProvider } from './openAiCompatible.ts'
export {
  type ProviderModule,
  type ProviderModuleFactory,
  type ProviderSettings,
  resolveApiKey,
} from './providerModule.ts'
export { joinReasoningDetails } from './reasoningDetails.ts'
export { resolveFactory } from './resolveFactory.ts'
