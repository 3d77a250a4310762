export { ApprovalGate, type GatedSession } from './approvalGate.ts'
export { buildApprovalHandlers } from './approvalHandlers.ts'
export { reviewCommandRules } from './reviewCommandRules.ts'
export { ALWAYS_ASK_TOOL_POLICIES } from './toolPolicy.ts'
