/*
 * Registers a command that opens the settings at the MCP section, and two cards for that section,
 * the configured servers and the catalog, both loaded through dynamic imports.
 */
import { Blocks } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('mcp', {
  commands: {
    mcpServers: {
      label: 'mcp.title',
      icon: Blocks,
      windowOnly: true,
      // The section name must match that of the cards below.
      run: ({ openView }) => openView('settings', { section: 'mcp' }),
    },
  },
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
