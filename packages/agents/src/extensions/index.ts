export { ContributionRegistry } from './contributionRegistry.ts'
export type { RegistrySnapshot } from './contributionRegistry.ts'
export type * from './types.ts'
