/*
 * Gets a one-time code through a Google sign-in in the system's browser. A listener on this
 * machine is started first, because its address has to travel in the link that the browser opens;
 * then the code waits for the browser to come back to it. A random state ties the return to this
 * attempt, and the listener is closed on every way out.
 */
import { randomUUID } from 'node:crypto'
import { startLocalOAuthServer } from '@loomdesk/engine-llms'
import { localizedError } from '@loomdesk/ipc'
import type { AuthFailure } from '@loomdesk/ipc/areas/auth'
import type { Logger } from '../platform/index.ts'
import { mapGoogleCallbackError } from './authFailures.ts'
import { unreadableAnswer } from './callAccountsService.ts'

const START_PATH = '/sign-in/social'
const CALLBACK_PATH = '/auth/google'
const CALLBACK_PORTS = [47_613, 47_614, 47_615]
const CALLBACK_TIMEOUT_MS = 5 * 60 * 1000

interface Needs {
  baseUrl: string
  openExternal(url: string): Promise<void>
  log: Pick<Logger, 'warn'>
}

/** Lets the person sign in to Google in the browser. Answers the code for which the service gives a session. */
export async function askGoogleForCode(
  needs: Needs,
): Promise<{ ok: true; code: string } | { ok: false; error: AuthFailure }> {
  const { baseUrl, openExternal, log } = needs
  const state = randomUUID()
  const listener = await startLocalOAuthServer({
    ports: CALLBACK_PORTS,
    callbackPath: CALLBACK_PATH,
    expectedState: state,
    timeoutMs: CALLBACK_TIMEOUT_MS,
  })
  try {
    if (!listener.callbackUrl) {
      const ports = CALLBACK_PORTS.join(', ')
      const message = `no hay ningún puerto libre para recoger la vuelta de Google (${ports})`
      throw localizedError(message, 'accountFailure.noPort', { ports })
    }
    // The whole return address is encoded below, so its own query stays inside `callbackURL`:
    // `?state=ab` travels as `%3Fstate%3Dab`.
    const returnUrl = `${listener.callbackUrl}?state=${encodeURIComponent(state)}`
    await openExternal(`${baseUrl}${START_PATH}?provider=google&callbackURL=${encodeURIComponent(returnUrl)}`)

    const callback = await listener.waitForCallback()
    if (!callback) return { ok: false, error: 'social_cancelled' }
    const { code, error } = callback
    // The error is looked at before the code, so a return that carries both counts as a failure.
    if (error !== undefined) {
      log.warn({ error }, 'la vuelta de Google trae un error')
      return { ok: false, error: mapGoogleCallbackError(error) }
    }
    if (code === undefined) throw unreadableAnswer('la vuelta de Google no trae el código de un solo uso')
    return { ok: true, code }
  } finally {
    // Gives the port back for the next attempt, also when the browser could not be opened.
    listener.close()
  }
}
