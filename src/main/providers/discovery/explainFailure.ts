import { formatRequestError } from '@loomdesk/engine-shared'
import type { ProviderRefusal } from '@loomdesk/ipc/areas/provider'
import { HttpStatusError } from '../fetchJson.ts'
import { refuse } from '../refuse.ts'

export const NO_MODEL_LIST = 'The server answers, but with no list of models. Its address often ends with "/v1".'

/** Explains a failure of a server that people start themselves. */
export function explainLocalFailure(
  server: string,
  address: string,
  apiKey: string | undefined,
  error: unknown,
): Error {
  if (error instanceof HttpStatusError && error.isAboutKey) return explainServerFailure(address, apiKey, error)
  return explain(error, 'baseUrl-stopped', `Cannot reach ${server} at ${address} — is it running?`, { server, address })
}

/** A server that refuses a key was reached, so its address is not what is wrong. */
export function explainServerFailure(address: string, apiKey: string | undefined, error: unknown): Error {
  if (error instanceof HttpStatusError && error.isAboutKey) {
    return apiKey
      ? explain(error, 'apiKey-refused', `${address} does not accept the API key.`, { address })
      : explain(error, 'apiKey-wanted', `${address} wants an API key.`, { address })
  }
  const advice = `Cannot reach ${address} — check the URL and that the server is running.`
  return explain(error, 'baseUrl-unreachable', advice, { address })
}

/** Whether a server was reached that knows nothing of models under the address. */
export function isAboutPath(failure: unknown): boolean {
  const cause = failure instanceof Error ? failure.cause : undefined
  if (cause instanceof HttpStatusError) return cause.status === 404
  return cause instanceof SyntaxError || formatRequestError(cause) === NO_MODEL_LIST
}

/** Tells a person what to look at, with what went wrong behind it. */
function explain(error: unknown, refusal: ProviderRefusal, advice: string, params: Record<string, string>): Error {
  // A web page, most likely.
  const reason = error instanceof SyntaxError ? NO_MODEL_LIST : formatRequestError(error)
  const isOtherAddress = reason === NO_MODEL_LIST
  return refuse(isOtherAddress ? 'baseUrl-no-models' : refusal, `${advice} (${reason})`, { ...params, reason }, error)
}
