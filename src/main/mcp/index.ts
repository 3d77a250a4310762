export { openMcp } from './openMcp.ts'
