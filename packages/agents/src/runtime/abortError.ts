import { formatError } from '@loomdesk/engine-shared'

/** Ends a run that someone stopped. */
export class AgentRuntimeAbortError extends Error {
  override name = 'AgentRuntimeAbortError'
  /** As it was given to `abort`. */
  readonly reason: unknown

  constructor(reason?: unknown) {
    super(reason === undefined || reason === null ? 'Run aborted' : formatError(reason))
    this.reason = reason
  }
}
