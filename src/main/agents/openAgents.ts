import { taskChannels } from '@loomdesk/ipc/areas/task'
import type { ApprovalGate } from '../approvals/index.ts'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'
import { toShortSummary, toTaskSummary } from './agentTask.ts'
import { AgentTasks } from './agentTasks.ts'
import { createAgentTools } from './agentTools.ts'
import { SubAgents } from './subAgents.ts'

interface Needs extends ServiceBase {
  sessions: SessionManager
  approvals: ApprovalGate
}

const REQUEST_KINDS = new Set([
  'approval-requested',
  'approval-resolved',
  'question-asked',
  'question-resolved',
  'question-expired',
])

/** Opens what lets agents hand parts of their work to others. */
export function openAgents(needs: Needs) {
  const { sessions, approvals, now, onEvent } = needs
  const tasks = new AgentTasks(needs)
  const subAgents = new SubAgents({ ...needs, tasks })
  const stopFollowing = onEvent(({ kind, sessionId }) => {
    if (sessionId === undefined || !REQUEST_KINDS.has(kind)) return
    const waiting = new Set(approvals.requests.list(sessionId).map(({ payload }) => payload.agentSessionId))
    for (const { taskId, agentSessionId, pendingApproval } of tasks.list(sessionId)) {
      const isWaiting = waiting.has(agentSessionId)
      if (isWaiting !== pendingApproval) tasks.change(taskId, { pendingApproval: isWaiting })
    }
  })
  const sessionModule: SessionModule = {
    tools: () => createAgentTools({ subAgents }),
  }
  return {
    sessionModule,
    channels: serve(taskChannels, {
      'task:list': ({ sessionId }) => tasks.list(sessionId).map((task) => toShortSummary(task, now())),
      'task:get': ({ sessionId, taskId }) => toTaskSummary(tasks.require(sessionId, taskId), now()),
      'task:readMessages': ({ sessionId, taskId }) =>
        sessions.engine.engine.readMessages(tasks.require(sessionId, taskId).agentSessionId),
      'task:stop': async ({ sessionId, taskId }) => {
        await subAgents.stop(sessionId, taskId)
        return toTaskSummary(tasks.require(sessionId, taskId), now())
      },
    }),
    dispose: stopFollowing,
  }
}
