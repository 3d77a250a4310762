/*
 * Registers the settings card for permissions, whose code is imported only on demand.
 */
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('permissions', {
  settings: [
    {
      section: 'permissions',
      windowOnly: true,
      Card: lazyPiece(async () => (await import('./PermissionsSection.tsx')).PermissionsSection),
    },
  ],
})
