import { isRecord, type JsonObject, withoutUndefined } from '@loomdesk/engine-shared'
import type { CronEventLogRecord } from './cronRecords.ts'
import { readPath } from './specMetadata.ts'

/** An event as its source reports it. */
export interface AutomationEvent extends Pick<
  CronEventLogRecord,
  'attributes' | 'dedupeKey' | 'eventId' | 'eventType' | 'payload' | 'source' | 'subject' | 'workspaceRoot'
> {
  /** When it arrived, unless it says more. */
  occurredAt?: string
}

/** A kind of event that automations can wait for. */
export interface AutomationEventDescriptor {
  eventType: string
  source: string
  description?: string
  /** JSON Schemas of what such an event says. */
  attributesSchema?: JsonObject
  payloadSchema?: JsonObject
  examples?: readonly unknown[]
  metadata?: JsonObject
}

export const AUTOMATION_EVENT_RUN_FINISHED = 'automation.run.finished'
export const AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED = 'workspace.files.changed'
export const AUTOMATION_EVENT_GIT_HEAD_CHANGED = 'git.head.changed'

/** Where the end of a run names its automation. */
export const AUTOMATION_EVENT_ORIGIN_ATTRIBUTE = 'originScheduleId'
/** Where an event names all automations without which it would not have happened. It starts none of them. */
export const AUTOMATION_EVENT_CAUSES_ATTRIBUTE = 'causedBy'

const text = { type: 'string' }
const texts = { type: 'array', items: text }
const causes = { [AUTOMATION_EVENT_CAUSES_ATTRIBUTE]: texts }

export const BUILT_IN_AUTOMATION_EVENT_TYPES: readonly AutomationEventDescriptor[] = [
  {
    eventType: AUTOMATION_EVENT_RUN_FINISHED,
    source: 'automation',
    description: 'A run of another automation has ended.',
    attributesSchema: toSchema({
      [AUTOMATION_EVENT_ORIGIN_ATTRIBUTE]: text,
      scheduleId: text,
      status: { enum: ['success', 'failed'] },
      sessionId: text,
      ...causes,
    }),
    payloadSchema: toSchema({ scheduleId: text, runId: text, status: text, sessionId: text }),
  },
  {
    eventType: AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED,
    source: 'workspace',
    description: 'Files of the project have changed.',
    attributesSchema: toSchema({ changedCount: { type: 'integer' }, extensions: texts, ...causes }),
    payloadSchema: toSchema({ paths: texts, truncated: { type: 'boolean' } }),
  },
  {
    eventType: AUTOMATION_EVENT_GIT_HEAD_CHANGED,
    source: 'git',
    description: 'The project has another commit checked out, such as a new one.',
    attributesSchema: toSchema({ branch: text, commit: text, ...causes }),
    payloadSchema: toSchema({ branch: text, commit: text, previousCommit: text }),
  },
]

export class UnknownAutomationEventTypeError extends Error {
  override readonly name = 'UnknownAutomationEventTypeError'
  readonly eventType: string
  readonly knownEventTypes: readonly string[]

  constructor(eventType: string, knownEventTypes: readonly string[]) {
    super(`Unknown automation event type "${eventType}". Known types: ${knownEventTypes.join(', ') || '(none)'}`)
    this.eventType = eventType
    this.knownEventTypes = knownEventTypes
  }
}

/** The kinds of events that there are: the engine's own, and what plug-ins bring at the moment. */
export class AutomationEventCatalog {
  readonly #listAdditional: () => readonly AutomationEventDescriptor[]

  constructor(additional: () => readonly AutomationEventDescriptor[] = () => []) {
    this.#listAdditional = additional
  }

  /** By their names. Nobody replaces one of the engine's own. */
  list(): AutomationEventDescriptor[] {
    const types = new Map<string, AutomationEventDescriptor>()
    for (const descriptor of [...this.#listAdditional(), ...BUILT_IN_AUTOMATION_EVENT_TYPES]) {
      const eventType = descriptor.eventType.trim()
      if (eventType !== '') types.set(eventType, { ...descriptor, eventType })
    }
    return [...types.values()].toSorted((a, b) => a.eventType.localeCompare(b.eventType))
  }

  get(eventType: string): AutomationEventDescriptor | undefined {
    return this.list().find((known) => known.eventType === eventType.trim())
  }

  has(eventType: string): boolean {
    return this.get(eventType) !== undefined
  }

  assertKnown(eventType: string): AutomationEventDescriptor {
    const descriptor = this.get(eventType)
    if (descriptor) return descriptor
    const known = this.list().map((type) => type.eventType)
    throw new UnknownAutomationEventTypeError(eventType, known)
  }
}

/** Trims the texts of an event and drops fields of the wrong type. Events come from outside. */
export function normalizeEvent(event: AutomationEvent, receivedAt: string): AutomationEvent {
  const [eventId, eventType, source] = [readText(event.eventId), readText(event.eventType), readText(event.source)]
  const subject = readText(event.subject) || undefined
  const occurredAt = Date.parse(readText(event.occurredAt))
  return withoutUndefined<AutomationEvent>({
    eventId,
    eventType,
    source,
    subject,
    occurredAt: Number.isNaN(occurredAt) ? receivedAt : new Date(occurredAt).toISOString(),
    workspaceRoot: readText(event.workspaceRoot) || undefined,
    payload: isRecord(event.payload) ? event.payload : undefined,
    attributes: isRecord(event.attributes) ? event.attributes : undefined,
    dedupeKey: readText(event.dedupeKey) || `${eventType}:${source}:${subject ?? eventId}`,
  })
}

/** What an event says of a field, which may be a path with dots. Its attributes come first, then its payload. */
export function resolveFilterValue(event: AutomationEvent, filterKey: string): unknown {
  const { attributes = {}, payload = {} } = event
  if (Object.hasOwn(attributes, filterKey)) return attributes[filterKey]
  if (Object.hasOwn(payload, filterKey)) return payload[filterKey]
  const path = filterKey.split('.')
  return [event, attributes, payload].map((place) => readPath(place, path)).find((value) => value !== undefined)
}

/** One of several is enough, on either side. An object may say more than is expected. */
export function matchesExpected(actual: unknown, expected: unknown): boolean {
  if (Array.isArray(expected)) return expected.some((item) => matchesExpected(actual, item))
  if (Array.isArray(actual)) return actual.some((item) => matchesExpected(item, expected))
  if (!isRecord(expected)) return Object.is(actual, expected)
  return (
    isRecord(actual) &&
    Object.entries(expected).every(([key, value]) => Object.hasOwn(actual, key) && matchesExpected(actual[key], value))
  )
}

/** The automations that an event comes from, by their public ids. */
export function readCauses(attributes: JsonObject = {}): string[] {
  const origin = attributes[AUTOMATION_EVENT_ORIGIN_ATTRIBUTE]
  const causes = attributes[AUTOMATION_EVENT_CAUSES_ATTRIBUTE]
  return [origin, ...(Array.isArray(causes) ? causes : [])].filter((id) => typeof id === 'string')
}

function readText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}

function toSchema(properties: JsonObject): JsonObject {
  return { type: 'object', properties }
}
