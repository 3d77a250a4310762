/*
 * Registers the background card under the general settings, its component loaded by a dynamic
 * import.
 */
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('background', {
  settings: [
    {
      section: 'general',
      windowOnly: true,
      order: 2,
      Card: lazyPiece(async () => (await import('./BackgroundSettings.tsx')).BackgroundSettings),
    },
  ],
})
