import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('instructions', {
  settings: [
    {
      section: 'instructions',
      windowOnly: true,
      Card: lazyPiece(async () => (await import('./InstructionsSection.tsx')).InstructionsSection),
    },
  ],
})
