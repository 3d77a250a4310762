import { formatRequestError } from '@loomdesk/engine-shared'
import { HttpStatusError } from '../fetchJson.ts'

/** Tells a person what to look at, with what went wrong behind it. */
export function explainFailure(advice: string, error: unknown): Error {
  return new Error(`${advice} (${formatRequestError(error)})`, { cause: error })
}

/** A server that refuses a key was reached, so its address is not what is wrong. */
export function explainServerFailure(address: string, apiKey: string | undefined, error: unknown): Error {
  if (error instanceof HttpStatusError && [401, 403].includes(error.status)) {
    return explainFailure(`${address} ${apiKey ? 'does not accept the API key' : 'wants an API key'}.`, error)
  }
  return explainFailure(`Cannot reach ${address} — check the URL and that the server is running.`, error)
}
