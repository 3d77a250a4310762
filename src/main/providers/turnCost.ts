/** Services that a plan pays for, and turns of which nobody knows who served them. */
const WITHOUT_PRICE = new Set([
  'unknown',
  'claude-code',
  'antigravity',
  'openai-codex',
  'openai-codex-cli',
  'gemini-cli',
  'zai-coding-plan',
])

/** Whether the price of a service's tokens is what the person really pays. */
export function costApplies(serviceId: string): boolean {
  return !WITHOUT_PRICE.has(serviceId)
}

/** What a turn has cost the person, in US dollars. Nothing where a plan pays, or nobody knows the price. */
export function readTurnCost(serviceId: string, usage?: { totalCost?: number }): number | undefined {
  return costApplies(serviceId) ? usage?.totalCost : undefined
}
