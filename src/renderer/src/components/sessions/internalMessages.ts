import { stripInternalUserNotes } from '../../../../shared/internalUserNotes.ts'
import { PLAN_CLOSING, ULTRA_REPORT } from '../../../../shared/plans/continuation.ts'

const openings = [
  /^A background job has completed \(event background-job:[^)\r\n]+\)\. Review this result:\r?\n/,
  /^\[Background agent ".*" \(taskId: [^)\r\n]+\) has \w+\./,
]

const PLAN_HEADER = 'Current plan (revision '
const planRetry = /\nThe item \[[^\]\n]+\] .* failed with the ".+" agent profile\.\nRetry it ONCE using the /

/** Whether the application wrote a user message for the agent, so that it is no part of what people said. */
export function isInternalEngineMessage(text: string): boolean {
  const message = stripInternalUserNotes(text).trim()
  if (openings.some((opening) => opening.test(message))) return true
  if (message.startsWith(ULTRA_REPORT)) return true
  return message.startsWith(PLAN_HEADER) && (message.endsWith(PLAN_CLOSING) || planRetry.test(message))
}
