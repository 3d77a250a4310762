/*
 * Turns any thrown value into text by trying the most telling form first and falling back step by
 * step.
 */
import { isRecord, safeJsonStringify } from '../json/index.ts'
import { plainText } from '../json/plainText.ts'

/** The sentence to show for a failure, whatever was thrown. */
export function formatError(error: unknown): string {
  if (typeof error === 'string') return error
  if (isRecord(error) && typeof error.message === 'string' && error.message !== '') return error.message
  // An error whose message is empty still has its name to show.
  if (error instanceof Error) return error.name
  if (error === undefined || error === null) return 'Unknown error'
  return typeof error === 'object' ? safeJsonStringify(error) : plainText(error)
}
