/*
 * Binds the approval, question and permission channels to their handlers. Answers and session
 * allowances go through the one gate, while lasting rules and the trust in project rules are
 * stored by project path and need no session.
 */
import { approvalChannels } from '@loomdesk/ipc/areas/approval'
import { permissionChannels } from '@loomdesk/ipc/areas/permission'
import { questionChannels } from '@loomdesk/ipc/areas/question'
import { serve } from '../ipc/index.ts'
import { listAlwaysAllowed, removeAlwaysAllow } from './alwaysAllow.ts'
import type { ApprovalGate, ApprovalNeeds } from './approvalGate.ts'
import { describeProjectRules } from './projectRules.ts'

/**
 * `config` has to be the store the gate was built with: the gate looks up lasting rules there at
 * each judgement, so one revoked here stops counting from the next call.
 */
interface Needs extends Pick<ApprovalNeeds, 'config' | 'confirmations'> {
  gate: ApprovalGate
}

/**
 * Approval answers return the gate's promise, so a second answer to the same `approvalId` rejects
 * the call. Revoking a lasting rule leaves the gate's session grants for that tool in force.
 */
export function buildApprovalHandlers({ config, confirmations, gate }: Needs) {
  return serve(
    { ...approvalChannels, ...questionChannels, ...permissionChannels },
    {
      'approval:resolve': (answer) => gate.approvals.resolve(answer),
      'question:resolve': (answer) => gate.questions.resolve(answer),
      'permission:scopeGet': ({ sessionId }) => gate.scopeSnapshotFor(sessionId),
      'permission:alwaysAllowList': ({ projectPath }) => listAlwaysAllowed(config, projectPath),
      'permission:alwaysAllowRevoke': ({ projectPath, toolName, owner, command }) =>
        removeAlwaysAllow(config, projectPath, { toolName, owner, commandPattern: command }),
      'permission:sessionAllowedList': ({ sessionId }) => gate.listSessionAllowed(sessionId),
      'permission:sessionAllowedRevoke': ({ sessionId, allowance }) => gate.revokeSessionAllowed(sessionId, allowance),
      'permission:trustProjectRules': ({ projectPath, sha256, trusted }) =>
        confirmations.set(describeProjectRules(projectPath, sha256), trusted),
    },
  )
}
