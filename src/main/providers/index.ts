export { costApplies } from './costApplies.ts'
export { openProviders } from './openProviders.ts'
export { ProviderStore } from './providerStore.ts'
