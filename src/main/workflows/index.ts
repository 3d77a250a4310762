export { openWorkflows } from './openWorkflows.ts'
export type { WorkflowStore } from './workflowStore.ts'
