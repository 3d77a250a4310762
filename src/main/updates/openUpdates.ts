import type { Installation } from '@loomdesk/desktop-shell/installation'
import { updateFeedUrl } from '@loomdesk/ipc/areas/system'
import type { AskAccountsService } from '../account/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { AutoUpdater } from './autoUpdater.ts'
import { createInstallCounter } from './installCounter.ts'
import { confirmStart, removeOldVersions, startVersion, takeFailedVersion } from './installedVersions.ts'
import { createUpdateService, type Updater, unsupportedUpdater } from './updateService.ts'

const FIRST_CHECK_DELAY_MS = 10_000
const CHECK_INTERVAL_MS = 6 * 60 * 60 * 1000

/** What a packaged application has. */
export interface UpdateDesktop {
  installation: Installation
  /** Asks the person whether the application may quit, and if so, quits and runs `next` as the last thing. */
  quit(next: (launchArguments: readonly string[]) => Promise<void>): Promise<void>
}

interface Needs extends Pick<ServiceBase, 'config' | 'broadcast' | 'log'> {
  version: string
  ask: AskAccountsService
  desktop: UpdateDesktop | undefined
}

/** Keeps a packaged application up to date. Any other says that it cannot. */
export function openUpdates({ version, ask, desktop, log, ...base }: Needs) {
  const settings = [updateFeedUrl]
  if (!desktop) return { updater: unsupportedUpdater(version), settings }
  const { installation, quit } = desktop
  const autoUpdater = new AutoUpdater(installation)
  const updater: Updater = createUpdateService({
    ...base,
    ...createInstallCounter({ ask }),
    log,
    currentVersion: version,
    autoUpdater,
    failedVersion: takeFailedVersion(),
    quitInto: (next) => quit((launchArguments) => startVersion(installation, next, launchArguments)),
  })
  let timer: NodeJS.Timeout | undefined

  function look(): void {
    timer = setTimeout(look, CHECK_INTERVAL_MS).unref()
    void updater.check()
    removeOldVersions(installation).catch((error: unknown) =>
      log.warn({ err: error }, 'Old versions of the application could not be removed'),
    )
  }

  return {
    updater,
    settings,
    start() {
      timer = setTimeout(look, FIRST_CHECK_DELAY_MS).unref()
      confirmStart(installation)
      // The version before this one waits for it.
      process.send?.('started')
    },
    dispose() {
      clearTimeout(timer)
      autoUpdater.dispose()
    },
  }
}
