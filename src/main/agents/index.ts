export { openAgents } from './openAgents.ts'
