/*
 * Copies a properties object into a plain one, with limits on entries, string length and nesting,
 * and replaces values whose names match `SECRET_KEY`. `visitMembers` and `visit` call each other,
 * and `visit` raises the depth at each container.
 */
import { SECRET_KEY } from '../redaction/secrets.ts'
import type { TelemetryProperties } from './service.ts'

const TELEMETRY_PROPERTY_LIMIT = 50
const TELEMETRY_STRING_LIMIT = 500
const LIST_LIMIT = 20
const MAX_DEPTH = 3

/** Copies the properties of an event, bounded and without secrets. */
export function sanitizeTelemetryProperties(properties: TelemetryProperties): TelemetryProperties
export function sanitizeTelemetryProperties(properties?: TelemetryProperties): TelemetryProperties | undefined
export function sanitizeTelemetryProperties(properties?: TelemetryProperties): TelemetryProperties | undefined {
  return properties && visitMembers(properties, 0)
}

function visit(value: unknown, key: string, depth: number): unknown {
  if (SECRET_KEY.test(key)) return '[REDACTED]'
  if (typeof value === 'string') return value.slice(0, TELEMETRY_STRING_LIMIT)
  if (value === null || value === undefined || typeof value === 'number' || typeof value === 'boolean') return value
  // Top-level values have depth 0, so in `{ a: { b: { c: { list: [] } } } }` the list is at depth
  // 3 and becomes the marker, while a number beside it is returned above.
  if (depth >= MAX_DEPTH) return '[MAX_DEPTH]'
  if (Array.isArray(value)) return value.slice(0, LIST_LIMIT).map((item) => visit(item, key, depth + 1))
  return visitMembers(value, depth + 1)
}

function visitMembers(record: object, depth: number): TelemetryProperties {
  const entries = Object.entries(record).slice(0, TELEMETRY_PROPERTY_LIMIT)
  return Object.fromEntries(entries.map(([key, value]) => [key, visit(value, key, depth)]))
}
