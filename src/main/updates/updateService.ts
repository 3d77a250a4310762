import { formatError } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import { updateFeedUrl, type UpdateStatus } from '@loomdesk/ipc/areas/system'
import type { ServiceBase } from '../service/index.ts'
import type { AutoUpdater, Offer } from './autoUpdater.ts'
import { isNewerDesktopVersion } from './versions.ts'

export interface Updater {
  status(): UpdateStatus
  /** Answers when it is known whether there is a newer version. That one is then on its way. */
  check(): Promise<UpdateStatus>
  /** Restarts into the version that has been downloaded. */
  installNow(): Promise<void>
}

/** Stands where the application cannot update itself. */
export function unsupportedUpdater(current: string): Updater {
  const status: UpdateStatus = { state: 'unsupported', current, latest: null, updateAvailable: false, feedUrl: '' }
  return {
    status: () => status,
    check: async () => status,
    installNow: () => Promise.reject(new Error('auto-update is not available in this environment')),
  }
}

interface Needs extends Pick<ServiceBase, 'config' | 'broadcast' | 'log'> {
  currentVersion: string
  autoUpdater: Pick<AutoUpdater, 'findRelease' | 'has' | 'download'>
  countUpdate(version: string): Promise<void>
  /** The version that could not start when the application last restarted into it. */
  failedVersion: string | undefined
  /** Answers once the person has agreed, or has not. */
  quitInto(version: string): Promise<void>
}

/** Follows the release feed, and brings a newer version as soon as there is one. */
export function createUpdateService(needs: Needs): Updater {
  const { currentVersion, autoUpdater, failedVersion, config, broadcast, log, countUpdate, quitInto } = needs
  const unsupported = unsupportedUpdater(currentVersion)
  let status = failedVersion === undefined ? readFeed() : describeFailure(notStarted(failedVersion), readFeed())
  let checking: Promise<void> | undefined
  let installing: Promise<void> | undefined

  function readFeed(): UpdateStatus {
    try {
      const feedUrl = resolveFeedUrl(config.get(updateFeedUrl))
      return feedUrl === undefined ? unsupported.status() : { ...unsupported.status(), state: 'idle', feedUrl }
    } catch (error) {
      return describeFailure(error, unsupported.status())
    }
  }

  function change(next: UpdateStatus): void {
    status = next
    broadcast({ kind: 'update-status', payload: next })
  }

  async function look(): Promise<void> {
    const feed = readFeed()
    // A version that waits for its restart goes on waiting, whatever becomes of the next one.
    const ready = status.state === 'downloaded' ? status : undefined
    if (feed.state !== 'idle') {
      change(ready ?? feed)
      return
    }
    try {
      if (!ready) change({ ...feed, state: 'checking' })
      const offer = await autoUpdater.findRelease(feed.feedUrl)
      const { version } = offer
      if (!isNewerDesktopVersion(ready?.latest ?? currentVersion, version)) {
        change(ready ?? feed)
        return
      }
      if (version === failedVersion) throw notStarted(version)
      const found = { ...feed, latest: version, updateAvailable: true }
      change({ ...found, state: 'available' })
      void bring(offer, found, ready)
    } catch (error) {
      fail(error, feed, ready)
    }
  }

  async function bring(offer: Offer, found: UpdateStatus, ready: UpdateStatus | undefined): Promise<void> {
    try {
      // It may have been downloaded before the last restart, or by another process.
      if (!autoUpdater.has(offer.version)) {
        await autoUpdater.download(offer, (percent) => {
          if (percent !== status.percent) change({ ...found, state: 'downloading', percent })
        })
        void countUpdate(offer.version)
      }
      change({ ...found, state: 'downloaded' })
    } catch (error) {
      fail(error, found, ready)
    }
  }

  function fail(error: unknown, found: UpdateStatus, ready: UpdateStatus | undefined): void {
    log.warn({ err: error }, 'The application could not be updated')
    change(ready ?? describeFailure(error, found))
  }

  return {
    status: () => status,
    async check() {
      if (status.state !== 'available' && status.state !== 'downloading') {
        await (checking ??= look().finally(() => (checking = undefined)))
      }
      // Read again, since the download may have changed the state already.
      return status
    },
    async installNow() {
      const { state, latest } = status
      if (state === 'unsupported') return unsupported.installNow()
      if (state !== 'downloaded' || latest === null) {
        throw localizedError('No new version has been downloaded yet.', 'updates.notReady')
      }
      // A double click asks once.
      return (installing ??= quitInto(latest).finally(() => (installing = undefined)))
    },
  }
}

function describeFailure(error: unknown, status: UpdateStatus): UpdateStatus {
  return { ...status, state: 'error', error: formatError(error) }
}

function notStarted(version: string): Error {
  return localizedError(`Version ${version} did not start on this machine.`, 'updates.notStarted', { version })
}

/**
 * Reads the address of the feed. Without one there are no updates, and a wrong one is an error that the person has to
 * see.
 */
export function resolveFeedUrl(configured: string | undefined): string | undefined {
  const feedUrl = configured?.trim()
  if (!feedUrl) return undefined
  const protocol = URL.parse(feedUrl)?.protocol
  if (!protocol) throw new Error(`updates.feedUrl is not a valid URL: ${feedUrl}`)
  if (protocol !== 'https:' && protocol !== 'http:') {
    throw new Error(`updates.feedUrl must be an http(s) URL: ${feedUrl}`)
  }
  return feedUrl
}
