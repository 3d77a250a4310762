import type { GatewayRequest, ModelRoute, ModelRouting, ProviderCallContext } from '../request/index.ts'
import {
  isAnthropicCompatibleModel,
  isQwenLineageValue,
  isQwenModel,
  resolveModelFamily,
  type ModelIdentity,
} from './modelFamilies.ts'
import { ANTHROPIC_COMPATIBLE_ROUTE } from './routingMetadata.ts'

export interface RoutedModel extends ModelIdentity {
  capabilities?: readonly string[]
}

/** The reason why a request gets marks for Anthropic's prompt cache, or nothing when it gets none. */
export function resolvePromptCacheRoute(request: GatewayRequest, context: ProviderCallContext): ModelRoute | undefined {
  const model = routedModel(request, context)
  const routing = context.provider.metadata?.routing?.promptCache
  if (routing) return findRoute(routing, 'anthropic-cache-control', model)

  if (!cachesLikeAnthropic(context)) return undefined
  if (isAnthropicCompatibleModel(model)) return ANTHROPIC_COMPATIBLE_ROUTE
  if (!isQwenModel(model)) return undefined
  const { family } = model
  return family ? { matcher: 'model-family', family } : { matcher: 'model-id', modelId: request.modelId }
}

export function shouldApplyPromptCache(request: GatewayRequest, context: ProviderCallContext): boolean {
  return resolvePromptCacheRoute(request, context) !== undefined
}

/** The reason why a request may ask for thinking as Anthropic's API does, or nothing when it may not. */
export function resolveReasoningRoute(request: GatewayRequest, context: ProviderCallContext): ModelRoute | undefined {
  const model = routedModel(request, context)
  const routing = context.provider.metadata?.routing?.reasoning
  if (routing) return findRoute(routing, 'anthropic-thinking', model)
  return cachesLikeAnthropic(context) && isAnthropicCompatibleModel(model) ? ANTHROPIC_COMPATIBLE_ROUTE : undefined
}

/** Whether a provider declares reasoning in a form of its own for the model of a request. */
export function providerReasoningRouteMatches(
  format: string,
  request: GatewayRequest,
  context: ProviderCallContext,
): boolean {
  const routing = context.provider.metadata?.routing?.reasoning
  return routing !== undefined && findRoute(routing, format, routedModel(request, context)) !== undefined
}

export function modelRouteMatches(route: ModelRoute, model: RoutedModel): boolean {
  if (route.requiredCapability && !model.capabilities?.includes(route.requiredCapability)) return false
  switch (route.matcher) {
    case 'anthropic-compatible':
      return isAnthropicCompatibleModel(model)
    case 'model-family':
      return modelFamilyMatches(model.family, route.family)
    case 'model-id': {
      const modelId = normalizeRoutingValue(model.modelId)
      return modelId !== undefined && modelId === normalizeRoutingValue(route.modelId)
    }
    default:
      return false
  }
}

function modelFamilyMatches(family: string | undefined, routeFamily: string | undefined): boolean {
  const own = normalizeRoutingValue(family)
  const wanted = normalizeRoutingValue(routeFamily)
  if (!own || !wanted) return false
  return own === wanted || (wanted === 'qwen' && isQwenLineageValue(own))
}

/** Whether requests go to this origin, given in small letters, as "https://api.anthropic.com". */
export function isProviderBaseOrigin({ config, provider }: ProviderCallContext, origin: string): boolean {
  const address = normalizeRoutingValue(config.baseUrl ?? provider.api)?.replace(/\/+$/, '')
  if (!address) return false
  const url = URL.parse(address)
  return url ? url.origin === origin : address === origin || address.startsWith(`${origin}/`)
}

/**
 * Whether the service itself can move the end of the cached part along with the conversation, also past tool results. It is
 * told so by a mark beside the messages, for which others may refuse the request.
 */
export function movesPromptCache(request: GatewayRequest, context: ProviderCallContext): boolean {
  return isProviderBaseOrigin(context, 'https://api.anthropic.com') || isOpenRouter(request, context)
}

/** Whether OpenRouter answers the request, at its own address or behind one that the person has entered. */
export function isOpenRouter({ providerId }: GatewayRequest, context: ProviderCallContext): boolean {
  return providerId === 'openrouter' || isServiceOf(context, 'https://openrouter.ai')
}

export function isServiceOf(context: ProviderCallContext, origin: string): boolean {
  return isProviderBaseOrigin(context, origin) || context.provider.api?.startsWith(origin) === true
}

/** Whether an address leads to this computer, or to another one of the same network. */
export function isOwnHost(address = ''): boolean {
  const host = URL.parse(address)?.hostname ?? ''
  return /^(?:\[(?:::1|f[cde].*)\]|[^.[]+|.+\.local|(?:127|10|192\.168|172\.(?:1[6-9]|2\d|3[01]))\..+)$/.test(host)
}

/** Providers without routing metadata can still say, or show by their adapter, that they work like Anthropic's API. */
function cachesLikeAnthropic({ provider }: ProviderCallContext): boolean {
  const strategy = provider.metadata?.promptCacheStrategy
  return strategy ? strategy === 'anthropic-automatic' : provider.client === 'anthropic'
}

function findRoute(routing: ModelRouting, format: string, model: RoutedModel): ModelRoute | undefined {
  return routing.format === format ? routing.routes.find((route) => modelRouteMatches(route, model)) : undefined
}

function routedModel({ modelId }: GatewayRequest, context: ProviderCallContext): RoutedModel {
  return { modelId, family: resolveModelFamily(context), capabilities: context.model.capabilities }
}

function normalizeRoutingValue(value: string | undefined): string | undefined {
  return value?.trim().toLowerCase() || undefined
}
