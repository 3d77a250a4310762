import type { ModelRoute, ProviderMetadata, RoutingMetadata } from '../request/index.ts'

export const ANTHROPIC_COMPATIBLE_ROUTE: ModelRoute = { matcher: 'anthropic-compatible' }

/** Says which models of a provider take Anthropic's controls: Claude, if nothing else is given. */
export function createAnthropicRoutingMetadata({
  promptCacheRoutes = [ANTHROPIC_COMPATIBLE_ROUTE],
  reasoningRoutes = [ANTHROPIC_COMPATIBLE_ROUTE],
}: { promptCacheRoutes?: readonly ModelRoute[]; reasoningRoutes?: readonly ModelRoute[] } = {}): ProviderMetadata {
  const routing: RoutingMetadata = {}
  if (promptCacheRoutes.length > 0) {
    routing.promptCache = {
      format: 'anthropic-cache-control',
      routes: promptCacheRoutes.map((route) => ({ ...route })),
    }
  }
  if (reasoningRoutes.length > 0) {
    routing.reasoning = { format: 'anthropic-thinking', routes: reasoningRoutes.map((route) => ({ ...route })) }
  }
  return { routing }
}
