import type { ToolCallFacts } from './toolDeclaration.ts'

/** Policies by tool name; "*" stands for every tool without an entry of its own. */
export type ToolPolicies = Record<string, ToolPolicy>

export interface ToolPolicy {
  enabled?: boolean
  /** False asks before each call. */
  autoApprove?: boolean
}

/** The host's way of asking: a person, or rules in their place. */
export type RequestToolApproval = (request: ToolApprovalRequest) => Promise<ToolApprovalDecision>

export interface ToolApprovalRequest {
  sessionId: string
  agentId: string
  conversationId: string
  iteration: number
  toolCallId: string
  toolName: string
  /** The arguments that the tool would receive. */
  input: unknown
  /** What the tool says of this very call. */
  facts: ToolCallFacts
  /** The policy that asked. */
  policy: ToolPolicy
  /** A hook wants a person to decide, whatever the rules say. This is why; it may be empty. */
  review?: string
  /** Aborted when the call's run ends. */
  signal?: AbortSignal
  /** The other calls of the same answer that will be asked about next. */
  following?: readonly Pick<ToolApprovalRequest, 'toolName' | 'input' | 'facts'>[]
}

/** Hosts may add fields of their own, such as the choice that a person made. */
export interface ToolApprovalDecision {
  approved: boolean
  /** Told to the model when the call is refused. */
  reason?: string
  /** A person has refused the call. What a rule refuses counts as a mistake of the agent. */
  refusedByPerson?: boolean
  /**
   * The real paths that were approved besides those that are open anyway; without a list, the call may open any. The tool
   * looks again, since a path can have become a link by the time it runs.
   */
  approvedPaths?: readonly string[]
}
