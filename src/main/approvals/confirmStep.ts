import { type AgentToolContext, describeToolCall, type ToolDeclaration } from '@loomdesk/engine-shared'
import type { ApprovalGate } from './approvalGate.ts'

interface Step {
  toolName: string
  declaration: ToolDeclaration
  /** What the person reads of it. */
  input: object
  /** Their answer can hold for the same step in the whole session. */
  canRepeat?: boolean
  /** For the agent, unless the approvals give a reason. */
  refusal: string
}

/** Has a tool that asks for itself go on only when the person, or the session's mode, agrees. */
export async function confirmStep(
  approvals: Pick<ApprovalGate, 'approve'>,
  { sessionId, signal }: Pick<AgentToolContext, 'sessionId' | 'signal'>,
  { declaration, canRepeat, refusal, ...call }: Step,
): Promise<void> {
  const facts = describeToolCall(declaration, call.input)
  const asking = canRepeat && { requireConfirmation: true }
  const answer = await approvals.approve({ ...call, sessionId, facts, signal, ...asking })
  if (!answer.approved) throw new Error(answer.reason || refusal)
}
