import { isRecord, type ReasoningMetadata } from '@loomdesk/engine-shared'
import type { SharedV3ProviderMetadata } from '@ai-sdk/provider'

/**
 * What a provider wants to see again beside its reasoning. It takes the metadata of any piece of a reasoning part, also
 * of its end: signatures and encrypted reasoning come last.
 */
export function toReasoningMetadata(metadata: SharedV3ProviderMetadata | undefined): ReasoningMetadata | undefined {
  const { anthropic, ...others } = metadata ?? {}
  const { signature, ...rest } = anthropic ?? {}
  const details = Object.keys(rest).length > 0 ? { ...others, anthropic: rest } : others
  const result: ReasoningMetadata = {}
  if (typeof signature === 'string') result.signature = signature
  if (Object.keys(details).length > 0) result.details = details
  return Object.keys(result).length > 0 ? result : undefined
}

/** Turns stored reasoning metadata back into what the provider wants to see. */
export function toReasoningProviderOptions(metadata: ReasoningMetadata = {}): SharedV3ProviderMetadata {
  const options = isRecord(metadata.details) ? ({ ...metadata.details } as SharedV3ProviderMetadata) : {}
  const signature = metadata.signature ?? metadata.thoughtSignature
  if (signature) options.anthropic = { ...options.anthropic, signature }
  if (metadata.data) options.anthropic = { ...options.anthropic, redactedData: metadata.data }
  return options
}
