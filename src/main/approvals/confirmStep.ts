import { type AgentToolContext, describeToolCall, type ToolDeclaration } from '@loomdesk/engine-shared'
import type { ApprovalGate } from './approvalGate.ts'

interface Step {
  toolName: string
  /** What the person reads of it. */
  input: object
  /** What the agent is told of a refusal, unless the approvals give a reason. */
  refusal: string
}

interface JudgedStep extends Step {
  declaration: ToolDeclaration
  /** The person's answer can hold for the same step in the whole session. */
  canRepeat?: boolean
}

type Caller = Pick<AgentToolContext, 'sessionId' | 'signal'>

/** Has a tool that asks for itself go on only when the person, or the session's mode, agrees. */
export async function confirmStep(
  approvals: Pick<ApprovalGate, 'approve'>,
  { sessionId, signal }: Caller,
  { declaration, canRepeat, refusal, ...call }: JudgedStep,
): Promise<void> {
  const facts = describeToolCall(declaration, call.input)
  const asking = canRepeat && { requireConfirmation: true }
  const answer = await approvals.approve({ ...call, sessionId, facts, signal, ...asking })
  if (!answer.approved) throw new Error(answer.reason || refusal)
}

/**
 * Has a tool go on only when the person agrees, whom it asks in every mode: the step would take an agent beyond its own
 * limits.
 */
export async function confirmInEveryMode(
  approvals: Pick<ApprovalGate, 'confirm'>,
  { sessionId, signal }: Caller,
  { refusal, ...call }: Step,
): Promise<void> {
  const answer = await approvals.confirm({ ...call, sessionId, signal })
  if (!answer.approved) throw new Error(answer.reason || refusal)
}
