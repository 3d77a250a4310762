import type { SessionConfig } from '@loomdesk/engine-core'
import type { CoreSessionEvent } from '@loomdesk/engine-shared'

/**
 * Something that takes part in the life of sessions, such as plans or background jobs. Modules are called in their order,
 * one after the other. They get ids, because a record is out of date after the first wait.
 */
export interface SessionModule {
  /** Finishes what a crash has interrupted, before anybody can use a session. A failure is logged. */
  recover?(): Promise<void>
  /** Runs around the delivery of a message; the first module is the outermost. */
  aroundSend?(sessionId: string, deliver: () => Promise<void>): Promise<void>
  /** Throws when the session cannot take a message. Nothing has changed by then. */
  preflight?(sessionId: string): void | Promise<void>
  /** What the agent is to read before the message, in a form that `stripInternalUserNotes` takes off for people. */
  readNotes?(sessionId: string): string | Promise<string>
  /** Adds its part to the configuration with which the engine runs the session. */
  extendConfig?(sessionId: string, config: SessionConfig): SessionConfig | Promise<SessionConfig>
  /** Told of every event of the engine, after the session's state has followed it. */
  onEngineEvent?(sessionId: string, event: CoreSessionEvent): void | Promise<void>
  /** A turn has ended, and its stamp is written. */
  onTurnAtRest?(sessionId: string): void | Promise<void>
  /** The engine no longer holds the session. */
  onEngineReleased?(sessionId: string): void
  /** The application quits, and the sessions have heard the last of the engine. A failure is logged. */
  dispose?(): void | Promise<void>
}
