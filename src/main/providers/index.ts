export { openProviders } from './openProviders.ts'
export { ProviderStore } from './providerStore.ts'
export { costApplies, readTurnCost } from './turnCost.ts'
