export {
  CHARS_PER_TOKEN,
  estimateTokens,
  isPlausibleContextMeasurement,
  MAX_PLAUSIBLE_CONTEXT_TOKENS,
  resolveCompactionBudgets,
  resolveEffectiveWindow,
} from './budget.ts'
export type { ContextBudgets } from './budget.ts'
export { createContextBudget } from './contextBudget.ts'
export type { ContextBudget, ContextInput } from './contextBudget.ts'
export { resolvePricingAt } from './pricing.ts'
export type { ModelPricing, PricingWindow } from './pricing.ts'
export { PricingWindowSchema } from './pricingWindowSchema.ts'
