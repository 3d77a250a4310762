export { openFlowboards } from './openFlowboards.ts'
