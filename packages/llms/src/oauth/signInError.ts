type SignInProblem =
  /** Other programs have all ports to which the browser may come back. The device code needs none. */
  | 'ports-taken'
  /** The person, or the service, has said no. */
  | 'declined'
  | 'timed-out'
  /** The person has begun anew. */
  | 'replaced'
  /** The answer belongs to another attempt, or holds no code. */
  | 'unusable-answer'

/** Why a sign-in in the browser has brought nothing. */
export class OAuthSignInError extends Error {
  override readonly name = 'OAuthSignInError'
  readonly code: SignInProblem

  constructor(code: SignInProblem, message: string, cause?: unknown) {
    super(message, { cause })
    this.code = code
  }
}
