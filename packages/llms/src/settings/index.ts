export { ProviderSettingsManager } from './providerSettingsManager.ts'
