export { ModelRefresher } from './modelRefresher.ts'
export { buildProviderHandlers } from './providerHandlers.ts'
export { type ProviderConnection, ProviderStore } from './providerStore.ts'
