export type { AgentCopy } from './agentCopies.ts'
export { openWorktrees } from './openWorktrees.ts'
