/*
 * Pulls the question texts out of a call's unchecked input and joins them with spaces; malformed
 * entries drop out, and no question gives undefined.
 */
import { isRecord } from '@loomdesk/engine-shared/browser'

/** What a call asks the person. */
export function quoteQuestions(input: unknown): string | undefined {
  const calls: unknown[] = isRecord(input) && Array.isArray(input.questions) ? input.questions : [input]
  const questions = calls.flatMap((call) => (isRecord(call) && typeof call.question === 'string' ? call.question : []))
  return questions.length > 0 ? questions.join(' ') : undefined
}
