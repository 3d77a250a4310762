// The start file of the desktop application. `services.ts` builds what serves the window.

import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { startShell } from '@loomdesk/desktop-shell'
import { formatError } from '@loomdesk/engine-shared'
import manifest from '../../package.json' with { type: 'json' }
import { LOCAL_DEVICE_ID } from './ipc/index.ts'
import { getDataDir, logger, prepareDataDir } from './platform/index.ts'
import { openBase } from './service/index.ts'
import type { Services } from './services.ts'
import { RequestGate, runShutdown } from './shutdown.ts'
import { type MainWindow, openMainWindow } from './window/index.ts'

// This file runs as dist/main/main.js.
const projectRoot = join(import.meta.dirname, '..', '..')
const launchArguments = process.argv.slice(2)
const devServer = launchArguments.find((argument) => argument.startsWith('--dev-server='))?.split('=')[1]

// Such as that the settings were damaged, which is found out before there is a log.
process.on('warning', (warning) => logger.warn({ err: warning }, 'The application warns'))
process.on('uncaughtExceptionMonitor', (error) => logger.error({ err: error }, 'The application has failed'))

let mainWindow: MainWindow | undefined
let hasToldOfFailure = false
// A promise that nobody has handled would end the application with its agents.
process.on('unhandledRejection', (error) => {
  logger.error({ err: error }, 'Something has failed that nobody waited for')
  if (!mainWindow || hasToldOfFailure) return
  hasToldOfFailure = true
  base.broadcast({ kind: 'application-failure', payload: { error: formatError(error) } })
})

await prepareDataDir().catch(giveUp)
const base = openBase({
  dataDir: getDataDir(),
  homeDir: join(homedir(), '.tarvo'),
  host: 'desktop',
  log: logger,
})

const isHeadless = launchArguments.includes('--headless')
const shell = await startShell({
  applicationName: 'LoomDesk',
  version: manifest.version,
  launchArguments,
  headless: isHeadless,
  crashDumpsDir: join(base.dataDir, 'crash-dumps'),
  log: logger,
}).catch(giveUp)
if (!shell) {
  // That one has got the launch arguments.
  console.log('LoomDesk is already running and shows its window.')
  process.exit(0)
}

let isQuitting = false
let services: Services | undefined
const requests = new RequestGate()

const quit = async () => {
  if (isQuitting) return
  isQuitting = true
  await requests.close()
  await runShutdown(services?.disposers ?? [], logger)
  // The next launch may begin as soon as the shell is gone, so it goes last.
  await runShutdown([{ label: 'shell', dispose: () => shell.dispose() }], logger)
  process.exit()
}

process.on('SIGINT', quit)
process.on('SIGTERM', quit)
// The terminal that it was started from has been closed.
process.on('SIGHUP', quit)

// Both take their time while the browser starts, and its page asks its first questions before all of them can be answered.
const openedServices = import('./services.ts')
  .then(({ openServices }) =>
    openServices({
      base,
      version: shell.version,
      systemLocale: Intl.DateTimeFormat().resolvedOptions().locale,
      encryption: shell.encryption,
      appDataDir: shell.appDataDir,
      openExternal: (url) => shell.openExternal(url),
    }),
  )
  .catch(giveUp)
const openedWindow = openMainWindow({
  shell,
  config: base.config,
  log: logger,
  projectRoot,
  page: devServer ? { devServer } : { folder: join(projectRoot, 'dist', 'page') },
  bridgeScript: readFileSync(join(projectRoot, 'dist', 'bridge', 'bridge.js'), 'utf8'),
  onRequest: (channel, input) =>
    requests.answer(async () => {
      const { dispatch } = await openedServices
      return dispatch(channel, input, { deviceId: LOCAL_DEVICE_ID })
    }),
  ...(!isHeadless && { countWorkingAgents: () => services?.countWorkingAgents() ?? 0 }),
  isQuitting: () => isQuitting,
  onClosed: quit,
})

shell.onSecondInstance(async () => {
  const window = await openedWindow
  window.show()
})

const window = (mainWindow = await openedWindow.catch(giveUp))
base.onEvent((event) => window.send(event))
services = await openedServices
// The window can be closed before they are open.
if (!isQuitting) {
  services.start()
  console.log('LoomDesk is open. Ctrl+C ends it.')
}

/** Without its window there is no application. The person reads why in one line. */
function giveUp(error: unknown): never {
  console.error(formatError(error))
  process.exit(1)
}
