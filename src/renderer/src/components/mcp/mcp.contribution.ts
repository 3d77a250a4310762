import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('mcp', {
  settings: [
    {
      section: 'mcp',
      windowOnly: true,
      Card: lazyPiece(async () => (await import('./McpSection.tsx')).McpSection),
    },
    {
      section: 'mcp',
      windowOnly: true,
      Card: lazyPiece(async () => (await import('./McpCatalog.tsx')).McpCatalog),
    },
  ],
})
