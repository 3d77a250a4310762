import { createHash, randomBytes } from 'node:crypto'
import { raceWithAbort } from '@loomdesk/engine-shared'
import {
  type AuthorizationInput,
  parseAuthorizationInput,
  resolveAuthorizationCodeInput,
} from './authorizationInput.ts'
import type { OAuthClientCallbacks } from './clientCallbacks.ts'
import { startLocalOAuthServer } from './localOAuthServer.ts'
import { OAuthSignInError } from './signInError.ts'

/** The verifier proves with the code that the same program asks for the tokens. */
export function createPkcePair(): { verifier: string; challenge: string } {
  const verifier = randomBytes(48).toString('base64url')
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') }
}

/** 32 characters that nobody guesses. */
export function createState(): string {
  return randomBytes(24).toString('base64url')
}

interface Visit {
  /** To which the browser may come back. 0 stands for any that is free. */
  ports: readonly number[]
  callbackPath: string
  /** Where the browser ends when none of the ports is free. The person can still paste the address. */
  usualUri?: string
  state: string
  timeoutMs: number
  /** The page where the person signs in. */
  buildUrl(redirectUri: string): string
  callbacks: OAuthClientCallbacks
  signal?: AbortSignal
}

/** Sends the person to the page of a service, and answers the code that they come back with. */
export async function visitSignInPage(visit: Visit): Promise<{ code: string; redirectUri: string }> {
  const { ports, callbackPath, usualUri, state, timeoutMs, buildUrl, callbacks, signal } = visit
  const { onAuth, onPrompt, onServerListening, onServerClose } = callbacks
  const server = await startLocalOAuthServer({ ports, callbackPath, expectedState: state, timeoutMs })
  const close = () => server.close()
  signal?.addEventListener('abort', close, { once: true })
  try {
    signal?.throwIfAborted()
    const redirectUri = server.callbackUrl || usualUri
    if (server.callbackUrl) onServerListening?.()
    else if (onPrompt) close()
    if (!redirectUri || !(server.callbackUrl || onPrompt)) {
      throw new OAuthSignInError('ports-taken', 'Other programs have the ports to which the browser comes back.')
    }
    onAuth?.({ url: buildUrl(redirectUri) })
    let answer = await resolveAuthorizationCodeInput({ waitForCallback: server.waitForCallback, cancelWait: close })
    signal?.throwIfAborted()
    if (!answer.code && !answer.error && onPrompt) {
      const question = 'Paste the address at which the browser has ended, or the code that it shows.'
      answer = parseAuthorizationInput(await raceWithAbort(onPrompt({ message: question }), signal))
    }
    return { code: readCode(answer, state), redirectUri }
  } finally {
    signal?.removeEventListener('abort', close)
    close()
    if (server.callbackUrl) onServerClose?.()
  }
}

function readCode({ code, state, error }: AuthorizationInput, expectedState: string): string {
  if (error) throw new OAuthSignInError('declined', `The sign-in was declined: ${error}`)
  // A bare code has no state, and is of no use without this attempt's verifier.
  if (state !== undefined && state !== expectedState) {
    throw new OAuthSignInError('unusable-answer', 'The answer belongs to another sign-in.')
  }
  if (!code) throw new OAuthSignInError('timed-out', 'Nobody has signed in.')
  return code
}
