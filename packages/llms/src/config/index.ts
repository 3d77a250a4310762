export * from './buildProviderConfig.ts'
export { buildOpenAICodexHeaders, deriveOpenAICodexAccountId } from './openAiCodexHeaders.ts'
export type { SavedProviderSettings } from './providerSettings.ts'
