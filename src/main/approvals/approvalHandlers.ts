import { approvalChannels } from '@loomdesk/ipc/areas/approval'
import { permissionChannels } from '@loomdesk/ipc/areas/permission'
import { questionChannels } from '@loomdesk/ipc/areas/question'
import { serve } from '../ipc/index.ts'
import type { ConfigStore } from '../platform/index.ts'
import { listAlwaysAllowed, removeAlwaysAllow } from './alwaysAllow.ts'
import type { ApprovalGate } from './approvalGate.ts'
import { trustProjectRules } from './projectRules.ts'

export function buildApprovalHandlers({ config, gate }: { config: ConfigStore; gate: ApprovalGate }) {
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
        trustProjectRules(config, projectPath, sha256, trusted),
    },
  )
}
