import { isRecord } from '../json/index.ts'
import { maskCredentials, SECRET_KEY } from '../redaction/secrets.ts'

const REDACTED_METADATA_VALUE = '[redacted]'
/** Shorter than the smallest `maxStringLength`. */
const TRUNCATED_METADATA_VALUE = '[truncated]'

const UNSAFE_OBJECT_KEYS = new Set(['__proto__', 'constructor', 'prototype'])

const DEFAULT_LIMITS: MetadataLimits = { maxDepth: 4, maxKeys: 30, maxStringLength: 1_000, maxBytes: 16_384 }
const SMALLEST_LIMITS: MetadataLimits = { maxDepth: 1, maxKeys: 1, maxStringLength: 16, maxBytes: 128 }

export interface MetadataLimits {
  /** How deep objects and lists may be nested. */
  maxDepth: number
  /** The most entries of one object or list. */
  maxKeys: number
  /** The longest text, in characters. */
  maxStringLength: number
  /** The most bytes of the whole as JSON. */
  maxBytes: number
}

/** Makes any value fit to be stored and shown: bounded, plain and without secrets. The result is always an object. */
export function sanitizeMetadata(input: unknown, options?: Partial<MetadataLimits>): Record<string, unknown> {
  const limits = { ...DEFAULT_LIMITS, ...options }
  for (const name of Object.keys(SMALLEST_LIMITS) as (keyof MetadataLimits)[]) {
    if (!Number.isSafeInteger(limits[name]) || limits[name] < SMALLEST_LIMITS[name]) {
      throw new RangeError('Metadata limits must be positive safe integers.')
    }
  }
  const value = sanitizeValue(input, limits, 0)
  const record = isRecord(value) ? value : { value: value ?? REDACTED_METADATA_VALUE }
  const bytes = new TextEncoder().encode(JSON.stringify(record)).length
  return bytes <= limits.maxBytes ? record : { value: TRUNCATED_METADATA_VALUE }
}

function sanitizeValue(value: unknown, limits: MetadataLimits, depth: number): unknown {
  if (value === null || typeof value === 'boolean') return value
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined
  if (typeof value === 'string') return sanitizeString(value, limits.maxStringLength)
  if (depth >= limits.maxDepth) return TRUNCATED_METADATA_VALUE
  if (Array.isArray(value)) {
    return value.slice(0, limits.maxKeys).map((item) => sanitizeValue(item, limits, depth + 1) ?? null)
  }
  return typeof value === 'object' ? sanitizeObject(value, limits, depth) : undefined
}

function sanitizeObject(value: object, limits: MetadataLimits, depth: number): Record<string, unknown> {
  const result: Record<string, unknown> = {}
  for (const key of Object.keys(value).slice(0, limits.maxKeys)) {
    if (UNSAFE_OBJECT_KEYS.has(key)) continue
    const member = SECRET_KEY.test(key)
      ? REDACTED_METADATA_VALUE
      : sanitizeValue(readMember(value, key), limits, depth + 1)
    if (member !== undefined) result[key] = member
  }
  return result
}

function readMember(value: object, key: string): unknown {
  try {
    return Reflect.get(value, key)
  } catch {
    // A member that computes its value may fail.
    return undefined
  }
}

function sanitizeString(value: string, maxLength: number): string {
  const text = maskCredentials(value, REDACTED_METADATA_VALUE)
  if (text.length <= maxLength) return text
  return text.slice(0, maxLength - TRUNCATED_METADATA_VALUE.length) + TRUNCATED_METADATA_VALUE
}
