export type { ApprovalGate } from './approvalGate.ts'
export { openApprovals } from './openApprovals.ts'
export { ALWAYS_ASK_TOOL_POLICIES } from './toolPolicy.ts'
export type { RequestEvent, StandInAnswer } from './openRequests.ts'
