export { AgentPlaces } from './agentPlaces.ts'
export { createSpawnAgentTool, delegationDeclaration, SpawnInput } from './spawnAgentTool.ts'
