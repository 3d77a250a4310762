import { Code } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('files', {
  panelTabs: [
    {
      id: 'code',
      label: 'files.code',
      icon: Code,
      Panel: lazyPiece(async () => (await import('./CodePanel.tsx')).CodePanel),
    },
  ],
})
