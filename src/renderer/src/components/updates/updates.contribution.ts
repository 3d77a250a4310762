import { contribute, lazyPiece } from '../../contributions/index.ts'
import { isRemoteClient } from '../../ipc/index.ts'

// The application is updated where it runs.
if (!isRemoteClient) {
  contribute('updates', {
    settings: [
      { section: 'advanced', Card: lazyPiece(async () => (await import('./UpdateSettings.tsx')).UpdateSettings) },
    ],
  })
}
