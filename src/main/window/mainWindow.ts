import type { DesktopShell, SavedFile, ShellWindow, WindowOptions } from '@loomdesk/desktop-shell'
import { language, uiZoom } from '@loomdesk/ipc/areas/system'
import type { ConfigStore, Logger } from '../platform/index.ts'
import { withIcon } from './appIcon.ts'
import { buildQuitQuestion } from './quitQuestion.ts'
import { buildRendererRecoveryDialog, installRendererRecovery } from './rendererRecovery.ts'
import { decideNavigation } from './windowNavigation.ts'
import { loadWindowState, persistWindowState } from './windowState.ts'

export interface MainWindowNeeds extends Pick<WindowOptions, 'page' | 'bridgeScript' | 'onRequest'> {
  shell: Pick<DesktopShell, 'appDataDir' | 'packaged' | 'resourcesDir' | 'displays' | 'openWindow' | 'version'>
  config: Pick<ConfigStore, 'get' | 'onChange'>
  log: Pick<Logger, 'warn' | 'error'>
  /** The folder of the project's sources. */
  projectRoot: string
  /** How many agents would stop with the application. Absent when nobody is there to be asked about them. */
  countWorkingAgents?(): number
  isQuitting(): boolean
  /** The window has closed and does not come back. */
  onClosed(): void
  now?(): number
}

export interface MainWindow {
  /** Brings it before the person. */
  show(): void
  /** Asks whether the agents at work may stop, if there are any. */
  confirmQuit(): Promise<boolean>
  /** Has the person choose where a file is saved. Answers its path, or nothing when they cancel. */
  saveFile(file: SavedFile): Promise<string | undefined>
  /** Sends one event to the page. What comes while there is no page is lost: the next one reads how things stand. */
  send(event: unknown): void
  /** The same for a picture of a page beside it. */
  sendPicture(picture: Uint8Array): void
}

const reopeningIntervalMs = 60_000

/**
 * Opens the application's window where it was last time. It saves its place, follows the settings, and comes back by itself
 * when its page crashes or the program that shows it dies. A program that dies again within a minute is left alone.
 */
export async function openMainWindow(needs: MainWindowNeeds): Promise<MainWindow> {
  const { config, log, isQuitting, onClosed, now = Date.now } = needs
  let reopenedAt = -Infinity
  let window = await open()
  const stopFollowing = config.onChange((keys) => {
    if (keys.includes(uiZoom.key)) window.setZoom(config.get(uiZoom))
  })
  return {
    show() {
      window.show()
      window.focus()
    },
    confirmQuit: () => confirmQuit(window, needs),
    saveFile: (file) => window.saveFile(file),
    send: (event) => window.send(event),
    sendPicture: (picture) => window.sendPicture(picture),
  }

  async function open(): Promise<ShellWindow> {
    const opened = await openWindow(needs)
    opened.on('closed', () => {
      if (opened.hasCrashed() && !isQuitting()) void reopen()
      else end()
    })
    return opened
  }

  async function reopen(): Promise<void> {
    const hasJustReopened = now() - reopenedAt < reopeningIntervalMs
    reopenedAt = now()
    try {
      if (hasJustReopened) throw new Error('The program that shows it has died twice within a minute.')
      window = await open()
    } catch (error) {
      log.error({ err: error }, 'The main window could not be opened again')
      end()
    }
  }

  function end(): void {
    stopFollowing()
    onClosed()
  }
}

async function openWindow(needs: MainWindowNeeds): Promise<ShellWindow> {
  const { shell, config, log, page, bridgeScript, onRequest, countWorkingAgents, isQuitting } = needs
  const { isMaximized = false, ...bounds } = await loadWindowState(needs)
  const window = await shell.openWindow({
    title: 'LoomDesk',
    bounds,
    maximized: isMaximized,
    zoom: config.get(uiZoom),
    ...withIcon(needs),
    page,
    bridgeScript,
    onRequest,
    decideNavigation,
    ...(countWorkingAgents && { confirmClose: () => confirmQuit(window, needs) }),
  })
  keepWindowState(window, needs)

  const ask = (state: 'crashed' | 'unresponsive') =>
    window.ask(buildRendererRecoveryDialog(state, config.get(language)))
  installRendererRecovery(window, {
    reload: () => window.page.reload(),
    confirmReload: () => ask('crashed'),
    confirmHungReload: () => ask('unresponsive'),
    isQuitting,
    report(value) {
      const { platform, arch } = process
      const application = { appVersion: shell.version, platform, arch }
      if (value instanceof Error) {
        log.error({ err: value, ...application }, "The main window's page could not be brought back")
      } else {
        log.error({ details: value, ...application }, "The main window's page has crashed")
      }
    },
  })
  return window
}

async function confirmQuit(window: ShellWindow, { config, countWorkingAgents }: MainWindowNeeds): Promise<boolean> {
  const workingAgents = countWorkingAgents?.() ?? 0
  return workingAgents === 0 || window.ask(buildQuitQuestion(workingAgents, config.get(language)))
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
