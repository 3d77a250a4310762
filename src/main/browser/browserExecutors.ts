import type { ToolExecutors } from '@loomdesk/engine-core'
import type { BrowserManager } from './browserManager.ts'
import { ensureGitignored, saveScreenshot } from './screenshotStore.ts'
import { resolveBrowserOwner } from './sessionBrowser.ts'
import { validateUrlSsrf } from './urlCheck.ts'

interface Needs {
  manager: BrowserManager
  resolveWorkspaceRoot(sessionId: string): string
}

/** Does the work behind the agents' tools. Each agent acts on its own tab. */
export function createBrowserExecutors({ manager, resolveWorkspaceRoot }: Needs) {
  return {
    async browserNavigate(url, { sessionId, signal }) {
      const verdict = validateUrlSsrf(url)
      if (!verdict.allowed) throw new Error(`Navegación bloqueada por seguridad: ${verdict.reason}`)
      await manager.navigate(sessionId, url, signal)
      return `Navegado a ${url}`
    },
    browserReadPage: ({ sessionId }) => manager.readPage(sessionId),
    async browserClick(ref, { sessionId }) {
      await manager.click(sessionId, ref)
      return `Click realizado en [${ref}]`
    },
    async browserType(ref, text, { sessionId }) {
      await manager.type(sessionId, ref, text)
      return `Texto ingresado en [${ref}]`
    },
    browserReadConsole: async ({ sessionId }) => manager.readConsole(sessionId),
    async browserScreenshot({ sessionId }) {
      const { pngBase64 } = await manager.screenshot(sessionId)
      const { rootSessionId: chatId, agentKey } = resolveBrowserOwner(sessionId)
      const workspaceRoot = resolveWorkspaceRoot(chatId)
      const path = saveScreenshot({ workspaceRoot, chatId, agentKey, pngBase64 })
      ensureGitignored(workspaceRoot)
      return [
        { type: 'image', data: pngBase64, mediaType: 'image/png' },
        { type: 'text', text: `Captura guardada en ${path}` },
      ]
    },
    async browserTabs(action, tabId, { sessionId }) {
      if (action === 'list') return { tabs: manager.listTabs(sessionId) }
      if (action === 'create') return manager.tabCreate(sessionId)
      if (tabId === undefined) throw new Error(`tabId is required for "${action}" action`)
      manager.requireOwner(sessionId, tabId)
      if (action === 'select') manager.setVisibleTab(sessionId, tabId)
      else manager.tabClose(sessionId, tabId)
      return { success: true }
    },
  } satisfies ToolExecutors
}
