export type { AgentCopy } from './agentCopies.ts'
export type { SessionCopies } from './sessionCopies.ts'
export type { Integration, TaskCopy } from './integrateCopy.ts'
export { openWorktrees } from './openWorktrees.ts'
