import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('vault', {
  settings: [
    {
      section: 'vault',
      windowOnly: true,
      Card: lazyPiece(async () => (await import('./VaultSection.tsx')).VaultSection),
    },
  ],
})
