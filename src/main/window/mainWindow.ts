import type { DesktopShell, ShellWindow, WindowOptions } from '@loomdesk/desktop-shell'
import type { Logger } from '../platform/index.ts'
import { withIcon } from './appIcon.ts'
import { buildRendererRecoveryDialog, installRendererRecovery } from './rendererRecovery.ts'
import { decideNavigation } from './windowNavigation.ts'
import { loadWindowState, persistWindowState } from './windowState.ts'

export interface MainWindowNeeds extends Pick<WindowOptions, 'page' | 'bridgeScript' | 'onRequest'> {
  shell: Pick<DesktopShell, 'appDataDir' | 'packaged' | 'resourcesDir' | 'displays' | 'openWindow'>
  log: Pick<Logger, 'warn' | 'error'>
  /** The folder of the project's sources. */
  projectRoot: string
  getLanguage(): string | undefined
  isQuitting(): boolean
}

/** Opens the application's window where it was last time. It saves its place and brings its page back by itself. */
export async function openMainWindow(needs: MainWindowNeeds): Promise<ShellWindow> {
  const { shell, log, page, bridgeScript, onRequest, getLanguage, isQuitting } = needs
  const { isMaximized = false, ...bounds } = await loadWindowState(needs)
  const window = await shell.openWindow({
    title: 'LoomDesk',
    bounds,
    maximized: isMaximized,
    ...withIcon(needs),
    page,
    bridgeScript,
    onRequest,
    decideNavigation,
  })
  keepWindowState(window, needs)

  const ask = (state: 'crashed' | 'unresponsive') => window.ask(buildRendererRecoveryDialog(state, getLanguage()))
  installRendererRecovery(window, {
    reload: () => window.page.reload(),
    confirmReload: () => ask('crashed'),
    confirmHungReload: () => ask('unresponsive'),
    isQuitting,
    report(value) {
      if (value instanceof Error) log.error({ err: value }, "The main window's page could not be brought back")
      else log.error({ details: value }, "The main window's page has crashed")
    },
  })
  return window
}

// Moving a window reports every step of the way. Only where it comes to rest is saved.
const settledAfterMs = 500

function keepWindowState(window: ShellWindow, needs: MainWindowNeeds): void {
  let settling: NodeJS.Timeout | undefined
  const save = () => {
    clearTimeout(settling)
    persistWindowState(window, needs)
  }
  window.on('bounds-changed', () => {
    clearTimeout(settling)
    settling = setTimeout(save, settledAfterMs)
  })
  window.on('closed', save)
}
