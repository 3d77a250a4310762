import { describeToolCall, findRootSession } from '@loomdesk/engine-shared'
import type { ApprovalDecision, ApprovalRequest } from '@loomdesk/ipc/areas/approval'
import { openAgentWorld } from './agentWorld.ts'

/** Calls the application's tools as agents do, and answers what they ask the person. */
export async function openToolUser(settings?: object) {
  const world = await openAgentWorld(settings)
  const cards: ApprovalRequest[] = []
  let decision: ApprovalDecision = 'allow'
  world.onEvent((event) => {
    if (event.kind !== 'approval-requested') return
    const { sessionId, payload } = event
    cards.push(payload)
    // The request can be answered only after all listeners were called.
    queueMicrotask(() => void world.invoke('approval:resolve', { sessionId, approvalId: payload.approvalId, decision }))
  })
  return {
    ...world,
    get sessions() {
      return world.sessions
    },
    /** How the person answers from now on. */
    decide(next: ApprovalDecision) {
      decision = next
    },
    /** What the person was asked since this was called last. */
    takeCards: () => cards.splice(0),
    /** The session is a chat, or an agent that works for one. */
    async call(sessionId: string, toolName: string, input: object = {}, signal?: AbortSignal): Promise<string> {
      const tool = world.sessions.subjectTools.list(findRootSession(sessionId)).find(({ name }) => name === toolName)
      if (!tool) throw new Error(`There is no tool "${toolName}".`)
      const facts = describeToolCall(tool.declaration, input)
      const answer = await world.approvals.approvals.handleApprovalRequest({ sessionId, toolName, input, facts })
      if (!answer.approved) throw new Error(answer.reason)
      const result = await tool.execute(input, { sessionId, agentId: 'main', iteration: 1, metadata: {}, signal })
      return typeof result === 'string' ? result : JSON.stringify(result)
    },
  }
}
