export { normalizeJsonLikeStringsForSchema } from './coerceForSchema.ts'
export { isRecord } from './isRecord.ts'
export { parseJsonStream } from './parseJsonStream.ts'
export { safeJsonStringify } from './safeJsonStringify.ts'
