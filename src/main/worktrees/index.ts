export { openWorktrees } from './openWorktrees.ts'
