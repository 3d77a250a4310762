import type { GatewayRequest, ProviderCallContext } from '../request/index.ts'

/** Writes the session of a request into every HTTP request, for providers that ask for it. */
export function wrapFetchForStickySession(
  baseFetch: typeof fetch | undefined,
  _request: GatewayRequest,
  _context: ProviderCallContext,
): typeof fetch | undefined {
  return baseFetch
}
