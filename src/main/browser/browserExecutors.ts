import {
  type EvidenceRecorder,
  sanitizeVerificationText,
  sanitizeVerificationUrl,
} from '@loomdesk/engine-core/artifacts'
import type { ToolExecutors } from '@loomdesk/engine-core/tools'
import { localizedError } from '@loomdesk/ipc'
import type { BrowserManager } from './browserManager.ts'
import { ensureGitignored, saveScreenshot } from './screenshotStore.ts'
import { resolveBrowserOwner } from './sessionBrowser.ts'
import { validateUrlSsrf } from './urlCheck.ts'

interface Needs {
  manager: BrowserManager
  resolveWorkspaceRoot(sessionId: string): string
  recordEvidence: EvidenceRecorder
  now(): number
}

/** Does the work behind the agents' tools. Each agent acts on its own tab. */
export function createBrowserExecutors({ manager, resolveWorkspaceRoot, recordEvidence, now }: Needs) {
  return {
    async browserNavigate(url, context) {
      const { sessionId, signal } = context
      const verdict = validateUrlSsrf(url)
      if (!verdict.allowed) {
        throw localizedError(`Navegación bloqueada por seguridad: ${verdict.reason}`, 'browserFailure.blocked')
      }
      await manager.navigate(sessionId, url, signal)
      const step = { action: 'navigate', url: sanitizeVerificationUrl(url), at: now() }
      await recordEvidence('browser_navigate', context, 'steps.json', step)
      return `Navegado a ${url}`
    },
    async browserReadPage(context) {
      const page = await manager.readPage(context.sessionId)
      const { yaml, refCount } = page
      const observed = { target: 'browser', refCount, observed: sanitizeVerificationText(yaml), at: now() }
      await recordEvidence('browser_read_page', context, 'observed.json', observed)
      return page
    },
    async browserClick(ref, context) {
      await manager.click(context.sessionId, ref, context.signal)
      await recordEvidence('browser_click', context, 'steps.json', { action: 'click', ref, at: now() })
      return `Click realizado en [${ref}]`
    },
    async browserType(ref, text, context) {
      await manager.type(context.sessionId, ref, text, context.signal)
      await recordEvidence('browser_type', context, 'steps.json', { action: 'type', ref, at: now() })
      return `Texto ingresado en [${ref}]`
    },
    async browserReadConsole(context) {
      const { entries } = manager.readConsole(context.sessionId)
      const lines = sanitizeVerificationText(entries.join('\n'))
      await recordEvidence('browser_read_console', context, 'console.log', lines)
      return { entries }
    },
    async browserScreenshot(context) {
      const { sessionId } = context
      const { pngBase64 } = await manager.screenshot(sessionId)
      const picture = Buffer.from(pngBase64, 'base64')
      const artifactId = await recordEvidence('browser_screenshot', context, 'screenshot.png', picture)
      const { rootSessionId: chatId, agentKey } = resolveBrowserOwner(sessionId)
      const workspaceRoot = resolveWorkspaceRoot(chatId)
      const path = saveScreenshot({ workspaceRoot, chatId, agentKey, pngBase64 })
      ensureGitignored(workspaceRoot)
      const evidence = artifactId === undefined ? '' : ` · Evidence artifact ${artifactId}`
      return [
        { type: 'image', data: pngBase64, mediaType: 'image/png' },
        { type: 'text', text: `Captura guardada en ${path}${evidence}` },
      ]
    },
    async browserTabs(action, tabId, { sessionId }) {
      if (action === 'list') return { tabs: manager.listTabs(sessionId).tabs }
      if (action === 'create') return manager.tabCreate(sessionId)
      if (tabId === undefined) throw new Error(`tabId is required for "${action}" action`)
      manager.requireOwner(sessionId, tabId)
      if (action === 'select') manager.setVisibleTab(sessionId, tabId)
      else manager.tabClose(sessionId, tabId)
      return { success: true }
    },
  } satisfies ToolExecutors
}
