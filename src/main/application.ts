import { readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { startShell } from '@loomdesk/desktop-shell'
import type { Launch } from '@loomdesk/desktop-shell/launch'
import { formatError, resolveDefaultHomeDir } from '@loomdesk/engine-shared'
import { tellDamagedFile } from '@loomdesk/engine-shared/storage'
import manifest from '../../package.json' with { type: 'json' }
import { getDataDir, getDataPath } from './dataDir/index.ts'
import { LOCAL_DEVICE_ID } from './ipc/index.ts'
import type { DesktopPresence } from './background/index.ts'
import { logger } from './platform/index.ts'
import { openBase } from './service/index.ts'
import type { Services } from './services.ts'
import { RequestGate, runShutdown } from './shutdown.ts'
import { describeStartFailure, type MainWindow, openMainWindow, resolveAppIconPath } from './window/index.ts'

// This file runs in dist/main.
const projectRoot = join(import.meta.dirname, '..', '..')

/** Opens the services and the window. It fails with what keeps them from opening. */
export async function runApplication(launch: Launch): Promise<void> {
  const { launchArguments, headless } = launch.options
  const devServer = launchArguments.find((argument) => argument.startsWith('--dev-server='))?.split('=')[1]

  let mainWindow: MainWindow | undefined
  let services: Services | undefined
  let presence: DesktopPresence | undefined
  let hasToldOfFailure = false
  let isQuitting = false
  /** What takes the place of this process. */
  let startNext: (() => Promise<void>) | undefined
  const requests = new RequestGate()

  // Such as that the settings were damaged, which is found out before there is a log.
  process.on('warning', (warning) => logger.warn({ err: warning }, 'The application warns'))
  process.on('uncaughtExceptionMonitor', (error) => logger.error({ err: error }, 'The application has failed'))
  // A promise that nobody has handled would end the application with its agents.
  process.on('unhandledRejection', (error) => {
    logger.error({ err: error }, 'Something has failed that nobody waited for')
    if (!mainWindow || hasToldOfFailure) return
    hasToldOfFailure = true
    base.broadcast({ kind: 'application-failure', payload: { error: formatError(error) } })
  })
  process.on('SIGINT', quit)
  process.on('SIGTERM', quit)
  // The terminal that it was started from has been closed.
  process.on('SIGHUP', quit)

  const shell = startShell(launch, {
    version: manifest.version,
    folder: projectRoot,
    log: logger,
    onKeyLost: tellDamagedFile,
  })
  const base = openBase({
    dataDir: getDataDir(),
    homeDir: join(resolveDefaultHomeDir() ?? getDataPath('home'), '.tarvo'),
    host: 'desktop',
    log: logger,
  })

  // Both take their time while the browser starts, and its page asks its first questions before all of them can be answered.
  const openedServices = Promise.all([import('./services.ts'), import('./followProxy.ts')]).then(
    ([{ openServices }, { followProxy }]) => {
      followProxy(process.env, logger)
      return openServices({
        base,
        version: shell.version,
        systemLocale: Intl.DateTimeFormat().resolvedOptions().locale,
        encryption: shell.encryption,
        appDataDir: shell.appDataDir,
        openExternal: (url) => shell.openExternal(url),
        async saveFile(file) {
          if (!mainWindow) throw new Error('The window is closed.')
          return mainWindow.saveFile(file)
        },
        clipboard: shell.clipboard,
        updates: shell.installation && { installation: shell.installation, quit: quitAndStart },
        background: {
          loginItem: shell.loginItem,
          startCommand: shell.installation
            ? [shell.installation.launcher]
            : [process.execPath, resolve(process.argv[1]!)],
          takeSessionLink: () => presence?.takeSessionLink(),
          requestQuit: async () => presence?.requestQuit(),
        },
        browser: { views: shell.views, sendPicture: (picture) => mainWindow?.sendPicture(picture) },
      })
    },
  )
  const openedWindow = openMainWindow({
    shell,
    config: base.config,
    log: logger,
    projectRoot,
    page: devServer ? { devServer } : { folder: join(projectRoot, 'dist', 'page') },
    bridgeScript: readFileSync(join(projectRoot, 'dist', 'bridge', 'bridge.js'), 'utf8'),
    onRequest: (channel, input) =>
      requests.answer(async () => {
        // Without services the page waits, while the person reads why there are none.
        const { dispatch } = await openedServices.catch(() => new Promise<never>(() => {}))
        return dispatch(channel, input, { deviceId: LOCAL_DEVICE_ID })
      }),
    ...(!headless && { countBusySessions: () => services?.countBusySessions() ?? 0 }),
    mayStay: async () => presence?.mayStay() ?? false,
    isQuitting: () => isQuitting,
    onClosed: loseWindow,
  }).then((window) => {
    mainWindow = window
    base.onEvent((event) => window.send(event))
    return window
  })

  const isOpen = Promise.withResolvers<DesktopPresence>()
  shell.onSecondInstance(async (nextArguments) => (await isOpen.promise).receiveLaunch(nextArguments))

  try {
    ;[services] = await Promise.all([openedServices, openedWindow])
  } catch (error) {
    // Whoever quits meanwhile takes the window away that is still opening.
    if (isQuitting) return
    logger.error({ err: error }, 'The application cannot start')
    // Whoever has clicked its icon reads no terminal.
    if (!headless) await shell.ask(describeStartFailure(error)).catch(() => {})
    throw error
  }
  // The window can be closed before they are open.
  if (!services || !mainWindow || isQuitting) return
  services.start()
  console.log('LoomDesk is open. Ctrl+C ends it.')
  if (!headless) {
    shell.enterMenu().catch((error: unknown) => logger.warn({ err: error }, 'The system does not list the application'))
  }

  async function quitAndStart(next: (launchArguments: readonly string[]) => Promise<void>): Promise<void> {
    if (!(await (await openedWindow).confirmQuit('restart'))) return
    // A link has been opened already.
    startNext = () => next(launchArguments.filter((argument) => argument.startsWith('--')))
    void quit()
  }

  const { DesktopPresence } = await import('./background/index.ts')
  presence = new DesktopPresence({
    ...base,
    shell,
    window: mainWindow,
    icon: resolveAppIconPath({ shell, projectRoot, log: logger }),
    sessionExists: services.sessionExists,
    isUnattended: services.isUnattended,
    findAutomationName: services.findAutomationName,
    automations: services.automations,
    quit,
  })
  presence.followLink(launchArguments)
  isOpen.resolve(presence)
  // The page asks its first questions now, and what speaks with the panel takes some time to load.
  await sleep(1000)
  if (!isQuitting) await presence.start()

  async function loseWindow(agentsGoOn?: boolean): Promise<void> {
    base.broadcast({ kind: 'window-closed', payload: {} })
    if (!isQuitting && (agentsGoOn ?? (await presence?.mayStay()))) await presence?.tellThatItRuns()
    else await quit()
  }

  async function quit(): Promise<void> {
    if (isQuitting) return
    isQuitting = true
    // Who opens the application again meanwhile would be shown a window that is about to go.
    shell.retire()
    presence?.dispose()
    await runShutdown([{ label: 'window', dispose: () => mainWindow?.close() }], logger)
    await requests.close()
    await runShutdown(services?.disposers ?? [], logger)
    // The next launch may begin as soon as the shell is gone, so it goes last.
    await runShutdown([{ label: 'shell', dispose: () => shell.dispose() }], logger)
    await startNext?.()
    process.exit()
  }
}
