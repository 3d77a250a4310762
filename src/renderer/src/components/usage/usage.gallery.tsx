import type { Gallery } from '../../gallery/gallery.ts'
import { MetricsSection } from './MetricsSection.tsx'
import { PromptCacheCard } from './PromptCacheCard.tsx'
import { buckets, report } from './usage.fixture.ts'
import { UsagePage } from './UsagePage.tsx'

const history = {
  enabled: true,
  buckets,
  totalTokensIn: 1300,
  totalTokensOut: 550,
  totalCacheReadTokens: 0,
  totalCacheWriteTokens: 0,
  totalTurns: 36,
  totalCostUsd: 0.5,
}

export default {
  title: 'Usage',
  answers: { 'usage:report': report, 'metrics:read': history },
  examples: { 'This month': <UsagePage />, History: <MetricsSection />, 'Prompt cache': <PromptCacheCard /> },
} satisfies Gallery
