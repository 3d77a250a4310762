export type * from './agentConfig.ts'
export type { AgentResult } from './agentResult.ts'
export { SessionRuntime } from './sessionRuntime.ts'
export type { HumanTurn } from './sessionRuntime.ts'
