/*
 * Adds the code analysis card to the workspace settings, loaded when needed.
 */
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('analysis', {
  settings: [
    {
      section: 'workspace',
      order: 1,
      Card: lazyPiece(async () => (await import('./AnalysisSection.tsx')).AnalysisSection),
    },
  ],
})
