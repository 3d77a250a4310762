import type { DesktopShell, SavedFile, ShellWindow, WindowOptions } from '@loomdesk/desktop-shell'
import { language, uiZoom } from '@loomdesk/ipc/areas/system'
import type { ConfigStore, Logger } from '../platform/index.ts'
import { withIcon } from './appIcon.ts'
import { buildQuitQuestion, type Ending } from './quitQuestion.ts'
import { buildRendererRecoveryDialog, installRendererRecovery } from './rendererRecovery.ts'
import { decideNavigation } from './windowNavigation.ts'
import { loadWindowState, persistWindowState } from './windowState.ts'

export interface MainWindowNeeds extends Pick<WindowOptions, 'page' | 'bridgeScript' | 'onRequest'> {
  shell: Pick<DesktopShell, 'appDataDir' | 'ask' | 'packaged' | 'resourcesDir' | 'displays' | 'openWindow' | 'version'>
  config: Pick<ConfigStore, 'get' | 'onChange'>
  log: Pick<Logger, 'warn' | 'error'>
  /** The folder of the project's sources. */
  projectRoot: string
  /** How many sessions have agents that would stop with the application. Absent when nobody is there to be asked about them. */
  countBusySessions?(): number
  /** Whether the agents go on when the person closes the window. */
  mayStay(): Promise<boolean>
  isQuitting(): boolean
  /**
   * The window has closed, and comes back only when it is shown again. `agentsGoOn` is what the person closed it with: the
   * panel may have come or gone since. It is missing when nobody decided.
   */
  onClosed(agentsGoOn?: boolean): void
  now?(): number
}

export interface MainWindow {
  isOpen(): boolean
  /** Brings it before the person, and opens it again if it was closed. */
  show(): Promise<void>
  /** Lets the page save what the person has done last, which it no longer can once the browser process ends. */
  close(): Promise<void>
  /** Asks whether the agents at work may stop, if there are any. It needs no open window. */
  confirmQuit(ending?: Ending): Promise<boolean>
  /** Has the person choose where a file is saved. Answers its path, or nothing when they cancel. */
  saveFile(file: SavedFile): Promise<string | undefined>
  /** Sends one event to the page. What comes while there is no page is lost: the next one reads how things stand. */
  send(event: unknown): void
  /** Sends the page a picture of the page in the built-in browser. Without a page, it is lost. */
  sendPicture(picture: Uint8Array): void
}

const reopeningIntervalMs = 60_000

/**
 * Opens the application's window where it was last time. It saves its place, follows the settings, and comes back by itself
 * when its page crashes or the program that shows it dies. A program that dies again within a minute is left alone.
 */
export async function openMainWindow(needs: MainWindowNeeds): Promise<MainWindow> {
  const { shell, config, log, countBusySessions, mayStay, isQuitting, onClosed, now = Date.now } = needs
  let reopenedAt = -Infinity
  let window: ShellWindow | undefined
  let opening: Promise<void> | undefined
  let asking: Promise<boolean> | undefined
  await open()
  config.onChange((keys) => {
    if (keys.includes(uiZoom.key)) window?.setZoom(config.get(uiZoom))
  })
  return {
    isOpen: () => window !== undefined,
    async show() {
      if (!window) await open()
      window?.show()
      window?.focus()
    },
    async close() {
      if (!window) return
      const { promise, resolve } = Promise.withResolvers<void>()
      window.on('closed', resolve)
      window.close()
      await promise
    },
    confirmQuit,
    async saveFile(file) {
      if (!window) throw new Error('The window is closed.')
      return window.saveFile(file)
    },
    send: (event) => window?.send(event),
    sendPicture: (picture) => window?.sendPicture(picture),
  }

  /** Opens the window. Concurrent calls share the one that is opening. */
  function open(): Promise<void> {
    opening ??= openAndFollow().finally(() => (opening = undefined))
    return opening
  }

  async function openAndFollow(): Promise<void> {
    let agentsGoOn: boolean | undefined
    const opened = await openWindow(needs, async () => {
      agentsGoOn = await mayStay()
      return agentsGoOn || confirmQuit()
    })
    window = opened
    opened.on('closed', () => {
      window = undefined
      if (opened.hasCrashed() && !isQuitting()) void reopen()
      else onClosed(agentsGoOn)
    })
  }

  async function reopen(): Promise<void> {
    const hasJustReopened = now() - reopenedAt < reopeningIntervalMs
    reopenedAt = now()
    try {
      if (hasJustReopened) throw new Error('The program that shows it has died twice within a minute.')
      await open()
    } catch (error) {
      log.error({ err: error }, 'The main window could not be opened again')
      onClosed()
    }
  }

  /** Several ways lead here at once, such as the icon's menu and the window. One question is enough. */
  async function confirmQuit(ending: Ending = 'quit'): Promise<boolean> {
    const busySessions = countBusySessions?.() ?? 0
    if (busySessions === 0) return true
    asking ??= (window ?? shell)
      .ask(buildQuitQuestion(busySessions, config.get(language), ending))
      .finally(() => (asking = undefined))
    return asking
  }
}

async function openWindow(needs: MainWindowNeeds, confirmClose: () => Promise<boolean>): Promise<ShellWindow> {
  const { shell, config, log, page, bridgeScript, onRequest, countBusySessions, isQuitting } = needs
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
    ...(countBusySessions && { confirmClose }),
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
