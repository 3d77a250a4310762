import { isRecord, safeJsonStringify } from '../json/index.ts'

/** The sentence to show for a failure, whatever was thrown. */
export function formatError(error: unknown): string {
  if (typeof error === 'string') return error
  if (isRecord(error) && typeof error.message === 'string' && error.message !== '') return error.message
  if (error instanceof Error) return error.name
  return isRecord(error) || Array.isArray(error) ? safeJsonStringify(error) : String(error)
}
