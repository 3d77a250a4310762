import { localizedError } from '@loomdesk/ipc'
import type { SignInProblem } from '@loomdesk/ipc/areas/provider'

/** Tells a person that a service to which they sign in was not reached. Other errors stay as they are. */
export function explainOutage(error: unknown): unknown {
  const isOutage = error instanceof Error && (error.message === 'fetch failed' || error.name === 'TimeoutError')
  const problem: SignInProblem = 'unreachable'
  return isOutage ? localizedError('The service does not answer.', `signInProblem.${problem}`, undefined, error) : error
}
