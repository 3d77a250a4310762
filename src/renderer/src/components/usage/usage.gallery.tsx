/*
 * Shows the usage components with made-up answers in place of the real channels, so that they can
 * be looked at without an account. Each example asks for its data as it would in the app and finds
 * it under the channel's name in `answers`.
 */
import type { Gallery } from '../../gallery/gallery.ts'
import { Advisor } from './AdvisorSection.tsx'
import { MetricsSection } from './MetricsSection.tsx'
import { PromptCacheCard } from './PromptCacheCard.tsx'
import { buckets, report } from './usage.fixture.ts'
import { UsagePage } from './UsagePage.tsx'

/**
 * The totals have to agree with the fixture's buckets: 1300 in and 550 out make the 1850 tokens of
 * its two days.
 */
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
  answers: {
    'usage:report': report,
    'metrics:read': history,
    'session:advise': { text: 'The log used the most: it was read whole.\n\n- Read only the lines that matter.' },
  },
  examples: {
    'This month': <UsagePage />,
    Advisor: <Advisor session={{ id: 's', title: 'Fix the login', providerId: 'plan', modelId: 'atlas' }} />,
    History: <MetricsSection />,
    'Prompt cache': <PromptCacheCard />,
  },
} satisfies Gallery
