export { openAwaySummaries } from './openAwaySummaries.ts'
