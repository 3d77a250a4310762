/*
 * Turns a request's reasoning settings into the thinking config for Gemini models, or into
 * undefined when there is nothing to say. Model ids of version 3 and up get a named level, and
 * others get a token budget.
 */
import type { JSONObject } from '@ai-sdk/provider'
import type { GatewayRequest } from '../request/index.ts'

/** How many tokens Gemini 2.5 may think. Later ones know the same levels by their names. */
const GEMINI_25_THINKING_BUDGET_BY_EFFORT: Readonly<Record<string, number>> = {
  low: 1024,
  medium: 8192,
  high: 24_576,
}

export function buildGeminiThinkingConfig({
  request,
  family = '',
}: {
  request: GatewayRequest
  family?: string
}): JSONObject | undefined {
  const { reasoning, modelId } = request
  if (!reasoning) return undefined
  const model = `${modelId} ${family}`.toLowerCase()
  const { enabled, effort = '', budgetTokens } = reasoning
  const effortBudget = GEMINI_25_THINKING_BUDGET_BY_EFFORT[effort]

  // `gemini-2.5-pro` fails here at the 2 and goes on to the budgets, while `gemini-3-pro` matches.
  if (/gemini-(?:[3-9]|\d\d)(?!\d)/.test(model)) {
    if (enabled === false) return { thinkingLevel: model.includes('flash') ? 'minimal' : 'low', includeThoughts: false }
    return effortBudget === undefined ? undefined : { thinkingLevel: effort, includeThoughts: true }
  }
  // The Pro models always think a little.
  if (enabled === false) return { thinkingBudget: /\bpro\b/.test(model) ? 128 : 0, includeThoughts: false }
  // A budget in the request wins over its effort, and 0 counts as one.
  const thinkingBudget = budgetTokens ?? effortBudget
  return thinkingBudget === undefined ? undefined : { thinkingBudget, includeThoughts: true }
}
