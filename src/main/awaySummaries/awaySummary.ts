/*
 * Works out what a person is told about a session that went on without them. `buildAwaySummary`
 * drops repeated events, counts the rest, takes the status from the last one and puts both into
 * one line. It also passes on the revision and cursor of that last event, which
 * `projectAwaySummary` compares with a device's marker to tell whether the summary was read.
 * Events must therefore come in the order in which they happened.
 */
import type { AwayLink, AwayProjection, AwayReadMarker, AwayStatus, AwaySummary } from '@loomdesk/ipc/areas/away'
import type { ActivityEvent } from './activity.ts'

interface Store {
  readMarker(deviceId: string, sessionId: string): AwayReadMarker | undefined
}

/** Sums up what a session has done. */
export function buildAwaySummary(sessionId: string, activity: readonly ActivityEvent[]): AwaySummary {
  const events = dedupeActivityEvents(activity)
  // Most turns that fail say why before they end.
  const isTold = ({ kind, revision }: ActivityEvent) =>
    kind === 'turn_finished' && events.some((event) => event.kind === 'error' && event.revision === revision)
  const count = (isMeant: (event: ActivityEvent) => boolean) => events.filter(isMeant).length
  // An `error` and a `turn_finished` with `agent_error` in the same revision make one error;
  // without the first, the end of the turn counts itself. A changing tool that fails adds 1 to
  // errors and tools and 0 to changes. Starts of tools are left out, or each call would count
  // twice.
  const counts = {
    errors: count((event) => event.errorCode !== undefined && !isTold(event)),
    changes: count(({ kind, mutation, errorCode }) => kind === 'tool_finished' && mutation === true && !errorCode),
    tools: count(({ kind }) => kind === 'tool_finished'),
  }
  const status = resolveStatus(events)
  // Without events both are 0.
  const { revision = 0, cursor = 0 } = events.at(-1) ?? {}
  return { sessionId, status, headline: headline(status, counts), counts, links: uniqueLinks(events), revision, cursor }
}

/** Keeps the first event of each id. */
function dedupeActivityEvents(events: readonly ActivityEvent[]): ActivityEvent[] {
  const seen = new Set<string>()
  // `add` returns the set, which is truthy, so an id passes the first time and is remembered in
  // the same step.
  return events.filter(({ eventId }) => !seen.has(eventId) && seen.add(eventId))
}

export function uniqueLinks(events: readonly ActivityEvent[]): AwayLink[] {
  const links = events.flatMap(({ links: own, artifactId }) =>
    artifactId === undefined ? own : [...own, { kind: 'artifact', id: artifactId }],
  )
  // Compares kind and id together, so a turn and an artifact with the same id both stay. The first
  // of equal links keeps its place.
  return links.filter(
    ({ kind, id }, index) => links.findIndex((link) => link.kind === kind && link.id === id) === index,
  )
}

/** Says how the session stands, going by the last thing that has happened. */
function resolveStatus(events: readonly ActivityEvent[]): AwayStatus {
  const last = events.at(-1)
  if (!last) return 'idle'
  const { kind, approvalState, errorCode, jobStatus } = last
  // Must come before the check for failure. `AwaySummaries` marks a waiting session by copying its
  // last event, and the copy may still carry an error code.
  if (kind === 'waiting' || approvalState === 'requested') return 'waiting'
  // Also catches a turn or tool that finished with an error code, which would otherwise pass as
  // completed or active.
  if (kind === 'error' || errorCode !== undefined) return 'failed'
  // A finished tool is not the end of the work, so it leaves the session active, as does a
  // finished job that has not passed.
  return kind === 'turn_finished' || (kind === 'job_finished' && jobStatus === 'passed') ? 'completed' : 'active'
}

/** Writes the line that programs show as it is. */
export function headline(status: AwayStatus, { errors, changes, tools }: AwaySummary['counts']): string {
  if (status === 'waiting') return 'La sesión está esperando una acción'
  if (status === 'failed') return `La sesión terminó con ${errors} error${errors === 1 ? '' : 'es'}`
  if (status === 'completed') return 'La sesión terminó mientras no la mirabas'
  // Changes go before tools: each change is a finished tool too, so the other order would never
  // mention them.
  if (changes > 0) return `La sesión avanzó y aplicó ${changes} cambio${changes === 1 ? '' : 's'}`
  if (tools > 0) return `La sesión ejecutó ${tools} tool${tools === 1 ? '' : 's'}`
  return 'Hay actividad nueva en la sesión'
}

export function projectAwaySummary(
  summary: AwaySummary,
  surface: AwayProjection['surface'],
  deviceId: string,
  store: Store,
): AwayProjection {
  const { sessionId, revision, cursor } = summary
  // A device that has never read has no marker. Its revision is then undefined and equals none, so
  // the summary counts as unread.
  const readMarker = store.readMarker(deviceId, sessionId)
  // Other programs write the place as a text.
  const read = readMarker?.revision === revision && String(readMarker.cursor) === String(cursor)
  // Leaves `readMarker` out altogether, rather than undefined, when there is none.
  return { surface, sessionId, summary, read, ...(readMarker && { readMarker }) }
}
