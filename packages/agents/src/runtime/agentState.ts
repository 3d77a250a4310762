import type { AgentMessage } from '@loomdesk/engine-shared'
import type { AgentRuntimeSnapshot } from './types.ts'

/** An agent's state as a chain of snapshots: each change makes a new one, and those handed out stay as they were. */
export class AgentState {
  #snapshot: AgentRuntimeSnapshot

  constructor(snapshot: AgentRuntimeSnapshot) {
    this.#snapshot = snapshot
  }

  get snapshot(): AgentRuntimeSnapshot {
    return this.#snapshot
  }

  update(changes: Partial<AgentRuntimeSnapshot>): void {
    this.#snapshot = { ...this.#snapshot, ...changes }
  }

  append(messages: readonly AgentMessage[]): void {
    this.update({ messages: [...this.#snapshot.messages, ...messages] })
  }
}
