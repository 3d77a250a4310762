import { createGateway, toGatewayCapabilities as toCapabilities } from '@loomdesk/engine-llms'
import {
  type AgentModel,
  type MessageModelInfo,
  type ProviderConfig,
  type TelemetryService,
  withoutUndefined,
} from '@loomdesk/engine-shared'

/** A runtime configuration that may name a model of a provider in place of holding one. */
export interface ModelSelection {
  model?: AgentModel
  messageModelInfo?: MessageModelInfo
  providerId?: string
  modelId?: string
  apiKey?: string
  baseUrl?: string
  headers?: Record<string, string>
  /** What only this provider understands, see `buildGatewayProviderOptions`. */
  options?: Record<string, unknown>
  telemetry?: TelemetryService
}

type ConnectionField = 'providerId' | 'modelId' | 'apiKey' | 'baseUrl' | 'headers' | 'options'
type WithModel<Config> = Omit<Config, ConnectionField | 'model'> & { model: AgentModel }

/** The gateway as far as a runtime configuration needs it. */
export type GatewayFactory = (options: {
  providerConfigs: (Pick<ModelSelection, 'apiKey' | 'baseUrl' | 'headers' | 'options'> & { providerId: string })[]
  telemetry?: TelemetryService
}) => { createAgentModel(selection: { providerId: string; modelId: string }): AgentModel }

/** Answers a configuration that holds its model. One that names a model loses its key and address on the way. */
export function resolveRuntimeConfig<Config extends ModelSelection>(
  config: Config,
  openGateway: GatewayFactory = createGateway,
): WithModel<Config> {
  if (hasModel(config)) return config
  const { model: _, providerId, modelId, apiKey, baseUrl, headers, options, ...rest } = config
  if (!providerId || !modelId) throw new Error('An agent needs a model, or the names of a provider and its model.')
  const gateway = openGateway({
    providerConfigs: [{ providerId, apiKey, baseUrl, headers, options }],
    telemetry: config.telemetry,
  })
  return {
    ...rest,
    model: gateway.createAgentModel({ providerId, modelId }),
    messageModelInfo: config.messageModelInfo ?? { id: modelId, provider: providerId },
  }
}

function hasModel<Config extends ModelSelection>(config: Config): config is Config & { model: AgentModel } {
  return config.model !== undefined
}

/** The settings of a connection that only its provider understands. */
export function buildGatewayProviderOptions(config: ProviderConfig): Record<string, unknown> {
  const { region, apiLine, openRouterProviderSorting, modelCatalog } = config
  return withoutUndefined({
    region,
    apiLine,
    openRouterProviderSorting,
    modelCatalog,
    ...(config.clientType === 'openai-compatible' && {
      apiVersion: config.azure?.apiVersion,
      useIdentity: config.azure?.useIdentity,
    }),
    ...providerSettings(config),
  })
}

function providerSettings(config: ProviderConfig): Record<string, unknown> | undefined {
  const { aws, gcp } = config
  switch (config.providerId) {
    case 'bedrock':
      return {
        authentication: aws?.authentication,
        profile: aws?.profile,
        accessKeyId: aws?.accessKey,
        secretAccessKey: aws?.secretKey,
        sessionToken: aws?.sessionToken,
        usePromptCache: aws?.usePromptCache,
        endpoint: aws?.endpoint,
        customModelBaseId: aws?.customModelBaseId,
        useCrossRegionInference: config.useCrossRegionInference,
        useGlobalInference: config.useGlobalInference,
      }
    case 'vertex': {
      const region = gcp?.region ?? config.region
      return { project: gcp?.projectId, projectId: gcp?.projectId, location: region, region }
    }
    case 'sapaicore':
      return config.sap
    case 'antigravity':
      return config.antigravity
    case 'claude-code':
      return config.claudeCode
    case 'openai-codex-cli':
      return config.codex
    default:
      return undefined
  }
}

/** What an agent can use of a model. Sound is not among it. */
export function toGatewayCapabilities(capabilities: readonly string[] = []): string[] | undefined {
  return toCapabilities(capabilities.map((name) => (name === 'audio' ? 'text' : name)))
}
