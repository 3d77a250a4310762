export type { FlowboardSessions } from './flowboardSessions.ts'
export { FlowboardRevisionConflictError } from './flowboardStore.ts'
export { openFlowboards } from './openFlowboards.ts'
