export { FeatureFlagsService, NoOpFeatureFlagsProvider } from './featureFlagsService.ts'
export type { FeatureFlagPayload, FeatureFlagsProvider } from './featureFlagsService.ts'
