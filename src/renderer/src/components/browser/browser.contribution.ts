import { Globe } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'
import { invoke, isRemoteClient } from '../../ipc/index.ts'
import { focusBrowser } from './focusBrowser.ts'

contribute('browser', {
  commands: {
    browser: {
      label: 'browser.title',
      icon: Globe,
      shortcut: 'Mod+Shift+B',
      in: ['session'],
      windowOnly: true,
      when: ({ session }) => session !== null,
      run({ openPanel }) {
        openPanel('browser')
        focusBrowser()
      },
    },
  },
  panelTabs: [
    {
      id: 'browser',
      label: 'browser.title',
      icon: Globe,
      windowOnly: true,
      hasOwnCommand: true,
      // Only what an agent has just opened for the person comes forward by itself.
      opensWith: (event) =>
        event.kind === 'browser:tabList' && event.payload.openedTabId !== undefined ? event.sessionId : undefined,
      Panel: lazyPiece(async () => (await import('./BrowserPane.tsx')).BrowserPane),
    },
  ],
})

// Before a reload, the page may have shown a web page, which would wait for its answers.
if (!isRemoteClient) invoke('browser:detach', {}).catch(() => {})
