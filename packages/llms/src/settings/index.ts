export { ProviderSettingsManager } from './providerSettingsManager.ts'
export { RuntimeOAuthTokenManager } from './runtimeOAuthTokenManager.ts'
