import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('settings', {
  settings: [
    { section: 'general', Card: lazyPiece(async () => (await import('./GeneralSection.tsx')).GeneralSection) },
    { section: 'providers', Card: lazyPiece(async () => (await import('./ProvidersSection.tsx')).ProvidersSection) },
  ],
})
