import {
  estimateTokens,
  isRecord,
  type ModelPricing,
  PricingWindowSchema,
  resolvePricingAt,
  type UsageReport,
} from '@loomdesk/engine-shared'
import type { LanguageModelUsage, ProviderMetadata } from 'ai'
import { z } from 'zod'
import type { GatewayModelMetadata } from '../request/index.ts'
import type { RequestSize } from './requestSize.ts'

const CACHE_READ_PATHS = [
  ['inputTokenDetails', 'cacheReadTokens'],
  ['prompt_tokens_details', 'cached_tokens'],
  ['input_tokens_details', 'cached_tokens'],
  ['cache_read_input_tokens'],
  ['prompt_cache_hit_tokens'],
  ['cachedContentTokenCount'],
  ['cached_tokens'],
  ['num_cached_tokens'],
  ['cacheReadInputTokens'],
]
const CACHE_WRITE_PATHS = [
  ['inputTokenDetails', 'cacheWriteTokens'],
  ['cache_creation_input_tokens'],
  ['prompt_tokens_details', 'cache_write_tokens'],
  ['cacheWriteInputTokens'],
]

const PricingWindowsSchema = z.array(PricingWindowSchema)

/** A request's usage in the engine's words, or nothing when the provider reported none. */
export function readUsage(
  usage: LanguageModelUsage,
  providerMetadata: ProviderMetadata | undefined,
  pricing: ModelPricing | undefined,
): UsageReport | undefined {
  if (usage.inputTokens === undefined && usage.outputTokens === undefined) return undefined
  // Adapters write 0 for cached tokens that were not reported, so the provider's own words count where there are any.
  const sources = [usage.raw ?? usage, extractProviderNestedUsage(providerMetadata)]
  const report: UsageReport = {
    inputTokens: getUsageValue(usage, 'inputTokens'),
    outputTokens: getUsageValue(usage, 'outputTokens'),
    cacheReadTokens: reportedCacheTokens(sources, CACHE_READ_PATHS),
    cacheWriteTokens: reportedCacheTokens(sources, CACHE_WRITE_PATHS),
    reasoningTokenCount: usage.outputTokenDetails.reasoningTokens,
  }
  return { ...report, totalCost: calculateUsageCostFromPricing(report, pricing) }
}

/** Estimates the usage of a request that was stopped before the provider reported any. */
export function estimateUsage(
  { inputTokens, cachedTokens }: RequestSize,
  receivedCharacters: number,
  pricing: ModelPricing | undefined,
): UsageReport {
  const report = { inputTokens, outputTokens: estimateTokens(receivedCharacters), cacheReadTokens: cachedTokens }
  return { ...report, totalCost: calculateUsageCostFromPricing(report, pricing) }
}

/** The first of the keys under which a count stands, or 0. */
export function getUsageValue(usage: unknown, ...keys: string[]): number {
  if (!isRecord(usage)) return 0
  for (const key of keys) {
    const value = usage[key]
    const count = typeof value === 'string' && value.trim() !== '' ? Number(value) : value
    if (typeof count === 'number' && Number.isFinite(count)) return count
  }
  return 0
}

/** The usage that a provider reports beside its answer. */
export function extractProviderNestedUsage(providerMetadata: unknown): Record<string, unknown> | undefined {
  const buckets = isRecord(providerMetadata) ? Object.values(providerMetadata) : []
  return buckets.map((bucket) => (isRecord(bucket) ? bucket.usage : undefined)).find(isRecord)
}

/** The first count that a source holds under one of the paths. Nothing means not reported, which differs from 0. */
export function reportedCacheTokens(
  sources: readonly unknown[],
  paths: readonly (readonly string[])[],
): number | undefined {
  for (const source of sources) {
    for (const path of paths) {
      const value = path.reduce<unknown>((parent, key) => (isRecord(parent) ? parent[key] : undefined), source)
      if (typeof value === 'number' && Number.isFinite(value) && value >= 0) return value
    }
  }
  return undefined
}

/** What a model costs at a moment. Windows that cannot be read leave the usual price in force. */
export function pricingInEffect(metadata: GatewayModelMetadata | undefined, at: Date): ModelPricing | undefined {
  const windows = PricingWindowsSchema.safeParse(metadata?.pricingWindows)
  if (!windows.success || windows.data.length === 0) return metadata?.pricing
  return resolvePricingAt(metadata?.pricing, windows.data, at).pricing
}

/** The cost in US dollars, or nothing for a model without a price. */
export function calculateUsageCostFromPricing(
  usage: UsageReport,
  pricing: ModelPricing | undefined,
): number | undefined {
  const { input, output, cacheRead = 0, cacheWrite = 1.25 * (input ?? 0) } = pricing ?? {}
  if (!Number.isFinite(input) || !Number.isFinite(output)) return undefined
  const { inputTokens = 0, outputTokens = 0, cacheReadTokens = 0, cacheWriteTokens = 0 } = usage
  const billableInput = Math.max(0, inputTokens - cacheReadTokens - cacheWriteTokens)
  const millionths =
    billableInput * (input ?? 0) +
    outputTokens * (output ?? 0) +
    cacheReadTokens * cacheRead +
    cacheWriteTokens * cacheWrite
  return millionths / 1_000_000
}
