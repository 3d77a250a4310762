/*
 * Describes a model that no table lists, and converts model descriptions into the gateway's form.
 * The conversion passes the capabilities through a translation that drops unknown ones, and
 * gathers optional facts under `metadata`. It changes nothing in the description it gets.
 */
import type { ModelInfo } from '@loomdesk/engine-shared'
import type { GatewayModelDefinition, GatewayModelMetadata } from '../request/index.ts'

/** What can be said of a default model that no table lists. */
export function fallbackModelInfo(id: string, spec?: { id: string; family: string }): ModelInfo {
  const info: ModelInfo = { id, name: id }
  if (spec?.family === 'openai-compatible') {
    info.contextWindow = 128_000
    info.maxInputTokens = 128_000
    info.capabilities = ['streaming', 'tools', 'images']
  }
  // Comes second on purpose: for an `openai-compatible` `qwen` the limits of 128,000 remain, but
  // this list replaces the capabilities set above.
  if (spec?.id === 'qwen' || spec?.id === 'qwen-code') {
    info.family = 'qwen'
    info.capabilities = ['prompt-cache']
  }
  return info
}

/** The form in which a model enters a provider manifest. */
export function modelInfoToGateway(providerId: string, info: ModelInfo): GatewayModelDefinition {
  return {
    id: info.id,
    name: info.name ?? info.id,
    providerId,
    description: info.description,
    contextWindow: info.contextWindow,
    maxInputTokens: info.maxInputTokens,
    maxOutputTokens: info.maxTokens,
    capabilities: [...new Set(['text', ...(info.capabilities ?? []).flatMap(toGatewayCapability)])],
    metadata: toGatewayMetadata(info),
  }
}

/**
 * Returns a list so that `flatMap` can drop a name: `files` gives none, `tools` gives one.
 */
function toGatewayCapability(capability: string): string[] {
  switch (capability) {
    case 'tools':
    case 'reasoning':
    case 'prompt-cache':
    case 'images':
      return [capability]
    case 'structured_output':
      return ['structured-output']
    default:
      return []
  }
}

function toGatewayMetadata(info: ModelInfo): GatewayModelMetadata | undefined {
  const metadata: GatewayModelMetadata = {}
  if (info.family) metadata.family = info.family
  if (info.pricing) metadata.pricing = info.pricing
  if (info.pricingWindows?.length) metadata.pricingWindows = info.pricingWindows
  if (info.status) metadata.status = info.status
  if (info.releaseDate) metadata.releaseDate = info.releaseDate
  const reasoningDefaultOn = info.metadata?.reasoningDefaultOn
  // Tested by type, not by truth, because `false` must be passed on.
  if (typeof reasoningDefaultOn === 'boolean') metadata.reasoningDefaultOn = reasoningDefaultOn
  return Object.keys(metadata).length > 0 ? metadata : undefined
}
