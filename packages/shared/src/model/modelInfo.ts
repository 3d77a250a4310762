import type { ModelPricing, PricingWindow } from '../context/index.ts'

/** What is known of one model of one provider. */
export interface ModelInfo {
  /** Unique within its provider. */
  id: string
  /** For people. Readers fall back to the id. */
  name?: string
  description?: string
  /** All tokens that fit, prompt and answer together. */
  contextWindow?: number
  /** The largest prompt, in tokens. */
  maxInputTokens?: number
  /** The largest answer, in tokens. */
  maxTokens?: number
  /** "images", "files", "tools", "reasoning", "structured_output", "temperature", "prompt-cache", "streaming", others. */
  capabilities?: string[]
  pricing?: ModelPricing
  pricingWindows?: PricingWindow[]
  status?: string
  releaseDate?: string
  /** Decides which reasoning and cache options a request gets. */
  family?: string
  metadata?: {
    /** The model reasons unless the request turns it off. */
    reasoningDefaultOn?: boolean
    /** How much the model can be told to think, in the words of its provider: "none", "low", "high". */
    effortLevels?: string[]
  }
}
