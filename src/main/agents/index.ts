export { openAgents } from './openAgents.ts'
export { makeTitle } from './subAgents.ts'
