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

export const EFFORT_FORMAT = 'reasoning-effort'

/**
 * For services that hand on the cache marks of Claude models, and take how much these shall think as one word, like that of
 * other models. Some of them refuse more than that.
 */
export function createClaudeRouterMetadata(): ProviderMetadata {
  const { routing } = createAnthropicRoutingMetadata({ reasoningRoutes: [] })
  return { routing: { ...routing, reasoning: { format: EFFORT_FORMAT, routes: [ANTHROPIC_COMPATIBLE_ROUTE] } } }
}
