/*
 * Registers the notice for the composer and the card for the instructions settings, each bringing
 * its component through a dynamic import.
 */
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('hooks', {
  composerLines: [
    { order: 2, windowOnly: true, Line: lazyPiece(async () => (await import('./HooksLine.tsx')).HooksLine) },
  ],
  settings: [
    {
      section: 'instructions',
      order: 1,
      windowOnly: true,
      Card: lazyPiece(async () => (await import('./HooksSection.tsx')).HooksSection),
    },
  ],
})
