/*
 * Runs the update service against a feed and a downloader that the tests play. openService hands
 * out one offer for each look at the feed and holds a download open until finishDownload or
 * failDownload settles it, so that a test can see the states in between. Counted and installed
 * versions gather in arrays. Version comparison, the feed address and the install counter are
 * tested on their own.
 */
import { expect, test } from 'vitest'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import type { Offer } from './autoUpdater.ts'
import { createInstallCounter } from './installCounter.ts'
import { createUpdateService, resolveFeedUrl } from './updateService.ts'
import { isNewerDesktopVersion } from './versions.ts'

const feedUrl = 'https://releases.example.com'

test('only whole releases with a greater number are newer', () => {
  // Numbers decide, not text: 1.10.0 is newer than 1.9.9 since 10 > 9, although "10" sorts before
  // "9".
  const newer = [
    ['1.2.3', '1.2.4'],
    ['1.9.9', '1.10.0'],
    ['1.9.9', '2.0.0'],
  ] as const
  const others = ['1.2.3', '1.2.2', '0.9.9', 'next', '1.2.4-beta', 'v1.2.4', '1.2', '1.2.4.1', '']
  expect(newer.filter(([current, candidate]) => !isNewerDesktopVersion(current, candidate))).toEqual([])
  expect(others.filter((candidate) => isNewerDesktopVersion('1.2.3', candidate))).toEqual([])
})

test('a feed that is set but wrong is an error, and none means no updates', async () => {
  expect([undefined, '   '].map(resolveFeedUrl)).toEqual([undefined, undefined])
  expect(resolveFeedUrl(` ${feedUrl} `)).toBe(feedUrl)
  expect(() => resolveFeedUrl('not a url')).toThrow('updates.feedUrl is not a valid URL: not a url')
  expect(() => resolveFeedUrl('ftp://example.com')).toThrow('updates.feedUrl must be an http(s) URL: ftp://example.com')

  // The error stands in the status from the start, before any check.
  expect(openService({ feed: 'not a url' }).status()).toMatchObject({ state: 'error', current: '1.0.0' })
  const { check, installNow, status } = openService({ feed: '' })
  expect(await check()).toEqual({
    state: 'unsupported',
    current: '1.0.0',
    latest: null,
    updateAvailable: false,
    feedUrl: '',
  })
  expect(status().state).toBe('unsupported')
  await expect(installNow()).rejects.toThrow('auto-update is not available in this environment')
})

test('a version that has been downloaded is counted once, and waits for the restart whatever the feed says later', async () => {
  // One entry goes to each of the five checks: nothing new, the download, then the same version, a
  // failure and an older version, none of which may displace the one that is ready.
  const service = openService({ offers: ['1.0.0', '1.1.0', '1.1.0', new Error('The feed is down.'), '1.0.0'] })
  expect(await service.check()).toMatchObject({ state: 'idle', latest: null, updateAvailable: false })
  await expect(service.installNow()).rejects.toThrow('No new version')
  expect(await service.check()).toMatchObject({ latest: '1.1.0', updateAvailable: true })
  expect(service.counted).toEqual([])
  service.finishDownload()
  // finishDownload only settles a promise, and the service goes on in later microtasks, so the
  // state has to be polled.
  await expect.poll(service.status).toMatchObject({ state: 'downloaded', latest: '1.1.0' })
  for (let checks = 0; checks < 3; checks++) {
    expect(await service.check()).toMatchObject({ state: 'downloaded', latest: '1.1.0' })
  }
  expect(service.counted).toEqual(['1.1.0'])
  await service.installNow()
  expect(service.installed).toEqual(['1.1.0'])
  const states = service.base.events.map(({ kind, payload }) => kind === 'update-status' && payload.state)
  // A Set keeps the order of first appearance, so repeated states do not matter. An event of
  // another kind would have left false in the list.
  expect([...new Set(states)]).toEqual(['checking', 'idle', 'available', 'downloading', 'downloaded'])
})

test('a check tells that the new version cannot be installed here', async () => {
  const service = openService({ offers: ['1.1.0'] })
  // Rejected before the check starts, so the download fails at once, and check, which reads the
  // status again after waiting, already answers the failure.
  service.failDownload(new Error('LoomDesk may not write there.'))
  const failure = { state: 'error', error: 'LoomDesk may not write there.' }
  expect(await service.check()).toMatchObject(failure)
  expect(service.status()).toMatchObject(failure)
})

test('a version that is there already needs no download, and one that did not start is not offered again', async () => {
  const service = openService({ offers: ['1.1.0', '1.2.0'], there: ['1.1.0'], failedVersion: '1.2.0' })
  expect(await service.check()).toMatchObject({ state: 'downloaded', latest: '1.1.0' })
  // Only a download is counted, and this version was there already.
  expect(service.counted).toEqual([])
  const restarted = openService({ offers: ['1.2.0'], failedVersion: '1.2.0' })
  // The first status is read before the check runs: the failure is known from the start, and the
  // same offer leads back to it.
  for (const status of [restarted.status(), await restarted.check()]) {
    expect(status).toMatchObject({ state: 'error', error: expect.stringContaining('Version 1.2.0 did not start') })
  }
})

test('the account service learns of an update, and a failure there disturbs nobody', async () => {
  const asked: unknown[] = []
  const { countUpdate } = createInstallCounter({
    platform: 'linux-x64',
    // Being async, it turns the throw into a rejection, which is what countUpdate catches.
    async ask(...request) {
      asked.push(request)
      throw new Error('The service is down.')
    },
  })
  await countUpdate('1.1.0')
  expect(asked).toEqual([['POST', '/instalaciones/actualizacion', { platform: 'linux-x64', version: '1.1.0' }]])
})

interface Options {
  feed?: string
  /** What the feed answers, one after another. */
  offers?: (string | Error)[]
  there?: string[]
  failedVersion?: string
}

/** Version 1.0.0 with a feed that plays its answers. */
function openService({ feed = feedUrl, offers = [], there = [], failedVersion }: Options) {
  const base = openTestBase({ settings: { 'updates.feedUrl': feed } })
  const counted: string[] = []
  const installed: string[] = []
  const download = Promise.withResolvers<void>()
  const service = createUpdateService({
    ...base,
    currentVersion: '1.0.0',
    failedVersion,
    autoUpdater: {
      async findRelease() {
        // Each call uses up one answer, so a test needs as many offers as it makes checks that
        // reach the feed.
        const offer = offers.shift()!
        if (typeof offer !== 'string') throw offer
        return { version: offer } as Offer
      },
      has: (version) => there.includes(version),
      async download({ version }, onProgress) {
        onProgress(42)
        await download.promise
        there.push(version)
      },
    },
    countUpdate: async (version) => void counted.push(version),
    quitInto: async (version) => void installed.push(version),
  })
  return { ...service, base, counted, installed, finishDownload: download.resolve, failDownload: download.reject }
}
