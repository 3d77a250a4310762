import { formatRequestError } from '@loomdesk/engine-shared'
import { HttpStatusError } from '../fetchJson.ts'

export const NO_MODEL_LIST = 'The server answers, but with no list of models. Its address often ends with "/v1".'

/** Tells a person what to look at, with what went wrong behind it. */
export function explainFailure(advice: string, error: unknown): Error {
  // A web page, most likely.
  const reason = error instanceof SyntaxError ? NO_MODEL_LIST : formatRequestError(error)
  return new Error(`${advice} (${reason})`, { cause: error })
}

/** A server that refuses a key was reached, so its address is not what is wrong. */
export function explainServerFailure(address: string, apiKey: string | undefined, error: unknown): Error {
  if (error instanceof HttpStatusError && [401, 403].includes(error.status)) {
    return explainFailure(`${address} ${apiKey ? 'does not accept the API key' : 'wants an API key'}.`, error)
  }
  return explainFailure(`Cannot reach ${address} — check the URL and that the server is running.`, error)
}
