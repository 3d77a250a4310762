/** How much of a model's window a session may use. Less costs less, and the conversation is summed up sooner. */
export interface ContextTier {
  id: 'low' | 'medium' | 'high' | 'max'
  /** The share of the whole window. */
  percent: number
  tokens: number
}

export interface TierSizes {
  low: number
  medium: number
  high: number
}

/** From this size on, some models charge twice as much for the whole request. */
const OPENAI_COST_THRESHOLD = 272_000

/** The size from which on requests cost more. Undefined for a model whose price does not depend on it. */
export function getOpenAiCostThreshold(maxTokens: number, modelId: string): number | undefined {
  const isLongContextPriced = /(?:^|[/.-])(?:gpt|openai)/i.test(modelId) && maxTokens > OPENAI_COST_THRESHOLD
  return isLongContextPriced ? OPENAI_COST_THRESHOLD : undefined
}

export function defaultTierTokens(maxTokens: number, modelId: string): TierSizes {
  const share = (ratio: number) => Math.max(1, Math.round(maxTokens * ratio))
  const threshold = getOpenAiCostThreshold(maxTokens, modelId)
  if (threshold === undefined) return { low: share(0.25), medium: share(0.5), high: share(0.75) }
  const medium = Math.min(threshold, share(0.5))
  return { low: Math.round(medium / 2), medium, high: share(0.75) }
}

/** The sizes to choose from. None for a model whose window is unknown. */
export function getContextTiers(
  maxTokens: number | undefined,
  overrides: Partial<TierSizes> | undefined,
  modelId: string,
): ContextTier[] {
  if (!maxTokens || !(maxTokens > 0 && maxTokens < Infinity)) return []
  const sizes = { ...defaultTierTokens(maxTokens, modelId), ...overrides, max: maxTokens }
  return (['low', 'medium', 'high', 'max'] as const).map((id) => {
    const tokens = Math.min(maxTokens, sizes[id])
    return { id, tokens, percent: Math.round((tokens / maxTokens) * 100) }
  })
}

/** The tier that a limit means, or comes closest to. Without a limit it is the whole window. */
export function findMatchingTier(tiers: readonly ContextTier[], limit: number | undefined): ContextTier | undefined {
  if (limit === undefined) return tiers.at(-1)
  const distanceTo = ({ tokens }: ContextTier) => Math.abs(tokens - limit)
  const near = tiers.find((tier) => distanceTo(tier) <= 100)
  return near ?? tiers.toSorted((a, b) => distanceTo(a) - distanceTo(b))[0]
}
