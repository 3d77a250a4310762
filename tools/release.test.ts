/*
 * Tests updates with real archives, processes and a served feed instead of mocks. Each test
 * unpacks version 0.1.0 of a tiny program into a folder of its own, packs 0.2.0 with the same
 * writeRelease that real releases use, and then checks which version folders remain and which
 * version the launcher's file names. The tests cover downloading, falling back after a failed
 * start, and clearing away old versions.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { findInstallation, getReleasePlatform, type Installation } from '@loomdesk/desktop-shell/installation'
import { expect, onTestFinished, test } from 'vitest'
import { AutoUpdater } from '../src/main/updates/autoUpdater.ts'
import { confirmStart, removeOldVersions, startVersion } from '../src/main/updates/installedVersions.ts'
import { useFolder } from '../test/support/folder.ts'
import { createReleaseKey, serveReleases } from '../test/support/releaseFeed.ts'
import { writeRelease } from './release.ts'

const key = createReleaseKey()

test('an installed copy takes a release only from its maker, unchanged and under its own number', async () => {
  const { installation, feed, pack } = install()
  const updater = new AutoUpdater(installation)
  const feedUrl = await serveReleases(feed)
  // Asks the feed anew on each call, so it sees the release packed last, and then overrides single
  // fields as a lying feed would.
  const findChanged = async (change: object) => ({ ...(await updater.findRelease(feedUrl)), ...change })

  // The archive is intact and correctly signed, but with another key than the one that 0.1.0
  // carries.
  pack('0.2.0', { privateKey: createReleaseKey() })
  await expect(updater.download(await findChanged({}), () => {})).rejects.toThrow('not genuine')
  // Replaces the archive and the feed's answer with ones signed by the right key.
  pack('0.2.0')
  // The signature covers the bytes of the archive, not the version in the feed's answer. A genuine
  // 0.2.0 offered as 0.3.0 therefore has to be refused too.
  for (const change of [{ version: '0.3.0' }, { size: 100 }, { signature: 'AAAA' }]) {
    await expect(updater.download(await findChanged(change), () => {})).rejects.toThrow('not genuine')
  }
  // Refused downloads leave no folder behind.
  expect(readdirSync(installation.versionsDir)).toEqual(['0.1.0'])

  const percents: number[] = []
  await updater.download(await findChanged({}), (percent) => percents.push(percent))
  expect(percents.at(-1)).toBe(100)
  expect(readdirSync(installation.versionsDir)).toEqual(['0.1.0', '0.2.0'])
  // Whatever starts the application from outside goes on with the old one.
  expect(readFileSync(installation.currentFile, 'utf8')).toBe('0.1.0')

  // Puts something that is not JSON in place of the feed's answer.
  writeFileSync(join(feed, `${installation.release.platform}.json`), '<html>')
  await expect(updater.findRelease(feedUrl)).rejects.toThrow('cannot be understood')
  await expect(updater.findRelease(`${feedUrl}/gone`)).rejects.toThrow('404')
})

test('a version that does not start is thrown away, and the last one goes on', async () => {
  const { installation, folder, pack } = install(
    `import { writeFileSync } from 'node:fs'
     writeFileSync(process.argv[2], process.env.LOOMDESK_FAILED_VERSION)`,
  )
  // Unpacks the whole archive, so the launcher's file names 0.2.0 as well before that version
  // fails.
  execFileSync('tar', ['-xzf', pack('0.2.0', { start: 'process.exit(1)' })], { cwd: folder })
  const witness = join(folder, 'witness')
  await startVersion(installation, '0.2.0', [witness])
  expect(readdirSync(installation.versionsDir)).toEqual(['0.1.0'])
  // The old version runs in a process of its own and may write later than startVersion returns,
  // hence the polling.
  await expect.poll(() => existsSync(witness) && readFileSync(witness, 'utf8')).toBe('0.2.0')
})

test('an old version stays while the launcher or anything else needs it', async () => {
  const { installation, folder, pack } = install(
    `import { writeFileSync } from 'node:fs'
     writeFileSync(process.argv[2], '')
     setInterval(() => {}, 1000)`,
  )
  const { versionsDir, currentFile, launcher } = installation
  // A job of the old version, which the launcher has started.
  const witness = join(folder, 'witness')
  // Outside Windows the launcher's script ends in exec, so this is the process of the program
  // itself, and killing it ends the old version.
  const job = spawn(launcher, [witness], { stdio: 'ignore' })
  onTestFinished(() => void job.kill())
  await expect.poll(() => existsSync(witness)).toBe(true)
  // Takes only the versions from the archive. The launcher's file is left out and goes on naming
  // 0.1.0.
  execFileSync('tar', ['-xzf', pack('0.2.0'), 'LoomDesk/versions'], { cwd: folder })
  await removeOldVersions(installation)
  expect(readdirSync(versionsDir)).toEqual(['0.1.0', '0.2.0'])

  confirmStart(findInstallation(join(versionsDir, '0.2.0'))!)
  expect(readFileSync(currentFile, 'utf8')).toBe('0.2.0')
  // A second process of the old version does not lead back to it.
  confirmStart(installation)
  // The launcher now leads to 0.2.0, but the job still runs from the folder of 0.1.0.
  await removeOldVersions(installation)
  expect(readdirSync(versionsDir)).toEqual(['0.1.0', '0.2.0'])

  job.kill()
  // The folder is in use until the process has really ended, not just been sent a signal.
  await once(job, 'exit')
  // Nothing needs 0.1.0 any more, so it goes, although the call is made with its own installation.
  await removeOldVersions(installation)
  expect(readdirSync(versionsDir)).toEqual(['0.2.0'])
})

// Macs get the arm64 release even when x64 is reported, while Windows on arm64 has none. For
// "unknown", writeRelease refuses to pack.
test.each([
  ['darwin', 'x64', 'mac-arm64'],
  ['darwin', 'arm64', 'mac-arm64'],
  ['win32', 'x64', 'win-x64'],
  ['win32', 'arm64', 'unknown'],
  ['linux', 'x64', 'linux-x64'],
  ['linux', 'arm64', 'linux-arm64'],
  ['linux', 'ia32', 'unknown'],
  ['freebsd', 'x64', 'unknown'],
])('a machine with %s on %s has the releases for %s', (platform, arch, release) => {
  expect(getReleasePlatform(platform, arch)).toBe(release)
})

interface Packing {
  privateKey?: string
  /** What the version does when it is started. */
  start?: string
}

/** Version 0.1.0 of a small program, unpacked, and a way to pack its next ones. */
function install(firstStart = '') {
  const folder = useFolder()
  const feed = join(folder, 'feed')
  // Later versions run the same program as 0.1.0 unless told otherwise. Each call also overwrites
  // the feed's one answer for this platform, so the feed offers what was packed last.
  const pack = (version: string, { privateKey = key, start = firstStart }: Packing = {}) =>
    writeRelease({
      version,
      privateKey,
      outFolder: feed,
      fill(versionFolder) {
        // A link instead of a copy keeps the archives small, as tar stores the link itself.
        symlinkSync(process.execPath, join(versionFolder, 'node'))
        writeFileSync(join(versionFolder, 'start.mjs'), start)
      },
    })
  execFileSync('tar', ['-xzf', pack('0.1.0')], { cwd: folder })
  const installation: Installation = findInstallation(join(folder, 'LoomDesk', 'versions', '0.1.0'))!
  return { folder, feed, installation, pack }
}
