/*
 * Registers the usage command and the four cards of the usage section when it is imported. The
 * cards are imported lazily, so their code is not loaded with this registration.
 */
import { ChartNoAxesColumn } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('usage', {
  commands: {
    usage: {
      label: 'settings.usage',
      icon: ChartNoAxesColumn,
      in: ['account'],
      // The section has to be the one that the cards below are registered under.
      run: ({ openView }) => openView('settings', { section: 'usage' }),
    },
  },
  settings: [
    { section: 'usage', Card: lazyPiece(async () => (await import('./UsagePage.tsx')).UsagePage) },
    {
      section: 'usage',
      order: 1,
      Card: lazyPiece(async () => (await import('./AdvisorSection.tsx')).AdvisorSection),
    },
    { section: 'usage', order: 2, Card: lazyPiece(async () => (await import('./MetricsSection.tsx')).MetricsSection) },
    {
      section: 'usage',
      order: 3,
      Card: lazyPiece(async () => (await import('./PromptCacheCard.tsx')).PromptCacheCard),
    },
  ],
})
