import {
  allowedCommands,
  auxiliaryRiskClassifier,
  deniedCommands,
  pathRules,
  quickScopeName,
} from '@loomdesk/ipc/areas/permission'
import { ApprovalGate, type ApprovalNeeds } from './approvalGate.ts'
import { buildApprovalHandlers } from './approvalHandlers.ts'
import { reviewCommandRules } from './reviewCommandRules.ts'

/** Opens what decides about the tool calls of agents, by the person's rules or by asking them. */
export function openApprovals(needs: ApprovalNeeds) {
  const gate = new ApprovalGate(needs)
  return {
    gate,
    settings: [allowedCommands, deniedCommands, quickScopeName, pathRules, auxiliaryRiskClassifier],
    channels: buildApprovalHandlers({ ...needs, gate }),
    // The last cards end with the sessions, and what becomes of them goes on record, too.
    sessionModule: { dispose: () => gate.dispose() },
    dispose: reviewCommandRules(needs),
  }
}
