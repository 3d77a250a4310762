export { openUsage } from './openUsage.ts'
