export * from './buildProviderConfig.ts'
export { CHATGPT_PLAN, isChatGptPlan, markThinkingAccount } from './chatGptPlan.ts'
export { buildOpenAICodexHeaders, deriveOpenAICodexAccountId } from './openAiCodexHeaders.ts'
export type { SavedProviderSettings } from './providerSettings.ts'
