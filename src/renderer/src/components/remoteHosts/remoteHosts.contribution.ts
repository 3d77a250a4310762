/*
 * Puts the card into the advanced settings, loading its module only when needed.
 */
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('remoteHosts', {
  settings: [
    {
      section: 'advanced',
      Card: lazyPiece(async () => (await import('./RemoteHostSettings.tsx')).RemoteHostSettings),
    },
  ],
})
