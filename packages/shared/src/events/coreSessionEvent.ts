import type { AttachmentRef } from '../messages/index.ts'
import type { CoreSessionSnapshot } from './coreSessionSnapshot.ts'
import type { SessionStreamEvent } from './sessionStreamEvent.ts'

/** Everything that the engine reports of its sessions. Subscribers of the host and the page get the same objects. */
export type CoreSessionEvent = {
  [Type in keyof CoreSessionEventPayloads]: { type: Type; payload: CoreSessionEventPayloads[Type] }
}[keyof CoreSessionEventPayloads]

export interface CoreSessionEventPayloads {
  /** Sent once the status is stored. */
  status: { sessionId: string; status: SessionStatus }
  agent_event: {
    sessionId: string
    event: SessionStreamEvent
    /** Set for a member of a squad. */
    squadAgentId?: string
  }
  /**
   * Output of a named stream. What comes on "agent" repeats an "agent_event", for a subscriber that asks for it. On
   * "stdout" come the last lines of a tool call that still works, in place of those before.
   */
  chunk: {
    sessionId: string
    stream: string
    chunk: string
    toolCallId?: string
    /** Milliseconds since the epoch. */
    ts: number
  }
  /** The engine has let go of the session. */
  ended: { sessionId: string; reason: string; ts: number }
  /** After each turn, for a subscriber that asks for it. */
  session_snapshot: { sessionId: string; snapshot: CoreSessionSnapshot }
  /** The whole queue after each change of it. An empty list means an empty queue. */
  pending_prompts: {
    sessionId: string
    prompts: PendingPrompt[]
    /** Has just left the queue for the agent: into the running turn, or as a turn of its own. */
    delivered?: PendingPrompt
  }
}

/** The first three may still run; the others have an end time. */
export type SessionStatus = 'pending' | 'running' | 'idle' | 'completed' | 'failed' | 'cancelled'

/** A message that waits for the running turn. */
export interface PendingPrompt {
  id: string
  prompt: string
  /** "steer" reaches the agent at its next step, "queue" becomes a turn of its own. */
  delivery: PromptDelivery
  /** Data URLs. */
  images?: string[]
  attachments?: AttachmentRef[]
  clientMessageId?: string
}

export type PromptDelivery = 'queue' | 'steer'
