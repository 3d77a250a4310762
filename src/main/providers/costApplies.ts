/** The engine's ids of what is paid by a plan, and of turns of which nobody knows who served them. */
const WITHOUT_PRICE = new Set([
  'unknown',
  'claude-code',
  'antigravity',
  'openai-codex',
  'openai-codex-cli',
  'gemini-cli',
  'zai-coding-plan',
])

/** Whether the price of a provider's tokens is what the person really pays. */
export function costApplies(engineProviderId: string): boolean {
  return !WITHOUT_PRICE.has(engineProviderId)
}
