/*
 * Registers the automations view and an account command that opens it unfiltered. The page and its
 * column are fetched by dynamic import, while the notices module is imported directly, so its
 * effects begin together with this registration.
 */
import { CalendarClock } from 'lucide-react'
import { contribute, lazyView } from '../../contributions/index.ts'
import './automationNotices.ts'
import type { AutomationsPageProps } from './AutomationsPage.tsx'

declare module '../../contributions/views.ts' {
  interface Views {
    automations: AutomationsPageProps
  }
}

contribute('automations', {
  views: {
    automations: {
      title: () => 'automations.title',
      Page: lazyView(async () => (await import('./AutomationsPage.tsx')).AutomationsPage),
      Column: lazyView(async () => (await import('./AutomationsSidebar.tsx')).AutomationsSidebar),
    },
  },
  commands: {
    automations: {
      label: 'automations.title',
      icon: CalendarClock,
      in: ['account'],
      run: ({ openView }) => openView('automations', { filter: 'all' }),
    },
  },
})
