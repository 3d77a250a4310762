export { AgentPlaces } from './agentPlaces.ts'
export { createSpawnAgentTool, delegationDeclaration, SpawnInput, SUB_AGENT_RULE } from './spawnAgentTool.ts'
