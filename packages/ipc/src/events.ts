import type { ApprovalEvents } from './areas/approval.ts'
import type { AuthEvents } from './areas/auth.ts'
import type { ConfigEvents } from './areas/config.ts'
import type { FolderEvents } from './areas/folder.ts'
import type { ProviderEvents } from './areas/provider.ts'
import type { QuestionEvents } from './areas/question.ts'
import type { SessionEvents } from './areas/session.ts'
import type { TeamEvents } from './areas/team.ts'

/** Every kind of event that the main process sends, with its payload. */
export interface EventPayloads
  extends
    ApprovalEvents,
    AuthEvents,
    ConfigEvents,
    FolderEvents,
    ProviderEvents,
    QuestionEvents,
    SessionEvents,
    TeamEvents {}

export type EventKind = keyof EventPayloads

/** An event on its way to the interfaces. A check of `kind` tells which payload it carries. */
export type EventEnvelope<Kind extends EventKind = EventKind> = {
  [K in Kind]: {
    kind: K
    /** Absent or empty for an event that belongs to no session. */
    sessionId?: string
    payload: EventPayloads[K]
    /** Counts the engine's events of a session, so that an interface takes each one once. */
    eventNumber?: number
  }
}[Kind]
