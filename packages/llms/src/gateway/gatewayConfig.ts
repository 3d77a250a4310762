/*
 * Translates the engine's provider configuration into what the gateway takes: a connection, a
 * request and the details of a model. The provider id is normalized for both the connection and
 * the request, so the two meet under one key in the gateway. Model details are joined from the
 * session and the catalogue, in the same way for the connection's model list and for
 * `resolveModelInfo`. No state is kept, and the given configuration is not changed.
 */
import {
  type AgentModelRequest,
  type ModelInfo,
  type ProviderConfig,
  type ReasoningRequest,
  withoutUndefined,
} from '@loomdesk/engine-shared'
import { findProviderModel } from '../providers/index.ts'
import type { GatewayProviderConfig, GatewayRequest } from '../request/index.ts'
import { normalizeProviderId } from './providerId.ts'
import { toGatewayModel } from './registration.ts'

/** Spells the provider ids of a configuration as the engine does. */
export function withNormalizedProviderId(config: ProviderConfig): ProviderConfig {
  const providerId = normalizeProviderId(config.providerId)
  const routingProviderId = config.routingProviderId && normalizeProviderId(config.routingProviderId)
  // A configuration that is already spelled right comes back as the same object, not as a copy.
  if (providerId === config.providerId && routingProviderId === config.routingProviderId) return config
  return { ...config, providerId, ...(routingProviderId && { routingProviderId }) }
}

/** The connection of a provider configuration, as the gateway takes it. */
export function buildGatewayConfig(config: ProviderConfig): GatewayProviderConfig {
  const providerId = normalizeProviderId(config.providerId)
  const { routingProviderId, accountId, apiKey, apiKeyResolver, accessToken, baseUrl, headers, timeoutMs, fetch } =
    config
  const { modelId, knownModels } = config
  // The configured model is listed even when `knownModels` lacks it. An entry under the same key
  // replaces the bare one.
  const models = Object.values({ ...(modelId && { [modelId]: { id: modelId } }), ...knownModels })
  return {
    providerId,
    routingProviderId,
    accountId,
    apiKey: apiKey ?? accessToken,
    apiKeyResolver,
    baseUrl,
    headers,
    timeoutMs,
    fetch,
    defaultModelId: modelId,
    models: models.map((known) => toGatewayModel(completeModelInfo(config, known))),
    options: buildProviderOptions(config),
  }
}

/** A request to the configured model, as the gateway takes it. Its own options count before those of the configuration. */
export function buildGatewayRequest(
  config: ProviderConfig,
  {
    systemPrompt,
    messages,
    tools,
    options = {},
    signal,
    onToolCallBegun,
    onStopped,
  }: Omit<AgentModelRequest, 'tools'> & Pick<GatewayRequest, 'tools'>,
): GatewayRequest {
  const { modelId = '', responseFormat, cacheScopeId } = config
  // These defaults apply to undefined alone, so a temperature of 0 in the request stands against
  // 0.7 in the configuration, and `fastMode: false` stands against true.
  const { maxTokens = config.maxOutputTokens, temperature = config.temperature, fastMode = config.fastMode } = options
  // Goes under the request's own metadata, so a `sessionId` given there wins over the cache scope.
  const scope = cacheScopeId ? { sessionId: cacheScopeId } : undefined
  // `options.reasoning` is taken whole if present. Otherwise the single fields are merged, with
  // undefined ones dropped first: an undefined effort in the options does not hide a "low" in the
  // configuration.
  return {
    providerId: normalizeProviderId(config.providerId),
    modelId,
    systemPrompt,
    messages,
    tools: tools?.map(({ name, description, inputSchema }) => ({ name, description, inputSchema })),
    maxTokens,
    temperature,
    responseFormat,
    fastMode,
    metadata: options.metadata ? { ...scope, ...options.metadata } : scope,
    attribution: options.attribution,
    reasoning: options.reasoning ?? readReasoning({ ...config, ...withoutUndefined(options) }),
    signal,
    onToolCallBegun,
    onStopped,
  }
}

/** What is known of the configured model. */
export function resolveModelInfo(config: ProviderConfig): ModelInfo {
  const { modelId = '', knownModels = {} } = config
  // The keys of `knownModels` need not equal the ids of their models, so a miss by key is followed
  // by a search by id.
  const known = knownModels[modelId] ?? Object.values(knownModels).find(({ id }) => id === modelId)
  return completeModelInfo(config, { ...known, id: modelId })
}

/** Fills up what a session says of a model from the catalogue. The session's window and price stay in force. */
function completeModelInfo({ providerId, routingProviderId }: ProviderConfig, known: ModelInfo): ModelInfo {
  // The provider itself is asked before the one it routes to. Without a routing provider the same
  // id is looked up twice, with the same outcome.
  const candidates = [providerId, routingProviderId ?? providerId].map(normalizeProviderId)
  const listed = candidates.map((id) => findProviderModel(id, known.id)).find(Boolean)
  // Price and windows belong together. If the session names a price but no windows, this sets
  // `pricingWindows` to undefined, since the catalogue's windows would otherwise survive the merge
  // and go with a price that is not theirs.
  const price = known.pricing && { pricingWindows: known.pricingWindows }
  return { ...listed, ...withoutUndefined(known), ...price, id: known.id }
}

function readReasoning({
  thinking,
  reasoningEffort,
  thinkingBudgetTokens,
}: Pick<ProviderConfig, 'thinking' | 'reasoningEffort' | 'thinkingBudgetTokens'>): ReasoningRequest | undefined {
  // `thinking: false` and a budget of 0 are statements and yield a result, while an empty effort
  // counts as none.
  if (thinking === undefined && !reasoningEffort && thinkingBudgetTokens === undefined) return undefined
  return { enabled: thinking, effort: reasoningEffort, budgetTokens: thinkingBudgetTokens }
}

/** What only one kind of provider reads. */
function buildProviderOptions(config: ProviderConfig): Record<string, unknown> {
  const { aws, azure, gcp, oca } = config
  // The general region goes before that of `gcp`, and is passed on as both `region` and
  // `location`.
  const region = config.region ?? gcp?.region
  return withoutUndefined({
    region,
    project: gcp?.projectId,
    projectId: gcp?.projectId,
    location: region,
    accessKeyId: aws?.accessKey,
    secretAccessKey: aws?.secretKey,
    sessionToken: aws?.sessionToken,
    authentication: aws?.authentication,
    profile: aws?.profile,
    endpoint: aws?.endpoint,
    customModelBaseId: aws?.customModelBaseId,
    apiVersion: azure?.apiVersion,
    useIdentity: azure?.useIdentity,
    mode: oca?.mode,
    usePromptCache: aws?.usePromptCache ?? oca?.usePromptCache,
    ...config.codex,
    ...config.claudeCode,
    ...config.opencode,
    ...config.geminiCli,
    ...config.antigravity,
    ...config.sap,
  })
}
