import type { TokenUsage } from '@loomdesk/ipc/areas/metrics'

const NOTHING: TokenUsage = {
  tokensIn: 0,
  tokensOut: 0,
  cacheReadTokens: 0,
  cacheWriteTokens: 0,
  turns: 0,
}

/** What all of these took together. The cost is that of those whose cost is known. */
export function sumTokenUsage(usages: readonly TokenUsage[]): TokenUsage {
  return usages.reduce(
    (total, { tokensIn, tokensOut, cacheReadTokens, cacheWriteTokens, turns, costUsd }) => ({
      tokensIn: total.tokensIn + tokensIn,
      tokensOut: total.tokensOut + tokensOut,
      cacheReadTokens: total.cacheReadTokens + cacheReadTokens,
      cacheWriteTokens: total.cacheWriteTokens + cacheWriteTokens,
      turns: total.turns + turns,
      costUsd: costUsd === undefined ? total.costUsd : (total.costUsd ?? 0) + costUsd,
    }),
    NOTHING,
  )
}
