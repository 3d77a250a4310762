export { MetricsStore } from './metricsStore.ts'
export { openUsage } from './openUsage.ts'
