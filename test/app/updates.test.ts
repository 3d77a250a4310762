/*
 * Packs two releases of the application, installs the older one and lets it update itself from a
 * feed while a turn is running. The newer archive is first served damaged and has to be refused,
 * then served whole and has to be downloaded. The file `current` in the installation tells which
 * version is in use: it may change only after the button is pressed. After the restart both the
 * conversation and the unsent text must be back.
 */
import { execFileSync } from 'node:child_process'
import { cpSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { projectRoot } from '../../tools/process.ts'
import { writeRelease } from '../../tools/release.ts'
import { Computer } from '../support/application.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { createReleaseKey, serveReleases } from '../support/releaseFeed.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

test('a packaged copy finds a new version during a turn, and one press restarts into it with all that was open', async () => {
  const computer = new Computer()
  const feed = join(computer.folder, 'feed')
  const installation = join(computer.folder, 'LoomDesk')
  const versions = join(installation, 'versions')
  const privateKey = createReleaseKey()
  // Writes the release into the folder that is served later and returns the path of its archive,
  // so both versions share one key and one feed.
  const pack = (version: string) => writeRelease({ version, privateKey, outFolder: feed, fill })
  execFileSync('tar', ['-xzf', pack('0.1.0')], { cwd: computer.folder })
  const archive = pack('0.2.0')
  const genuine = readFileSync(archive)
  // A copy, because the genuine bytes are put back later. One bit is flipped in the middle byte,
  // so the length stays as it was and only the contents differ: of 1001 bytes, the one at index
  // 500 changes.
  const damaged = Buffer.from(genuine)
  damaged[damaged.length >> 1]! ^= 1
  writeFileSync(archive, damaged)

  computer.command = [join(installation, 'loomdesk')]
  const application = await computer.start()
  // What it restarts into is no child of this process.
  onTestFinished(() => {
    // Found by the path of the start file of 0.2.0, which is in the command line of the restarted
    // application.
    for (const id of computer.listProcesses(join(versions, '0.2.0', 'start.mjs'))) process.kill(id)
  })
  const server = await startModelServer()
  onTestFinished(() => server.close())
  // The answer never ends, so the session is still running when the update has been downloaded.
  server.play({ 'tell me a story': [['Once upon a time', { wait: Infinity }]] })
  await connectModels(application, server.url)
  const projectPath = join(computer.folder, 'shop')
  mkdirSync(projectPath)
  const { id: sessionId } = await ask(application, 'session:create', { projectPath, environmentId: 'local' })
  await ask(application, 'session:send', { sessionId, text: 'Tell me a story', clientMessageId: 'story' })
  const page = application.page!
  await page.getByText('Once upon a time').waitFor()
  await page.getByRole('textbox').first().fill('And then?')

  const check = () => ask(application, 'system:checkUpdate')
  expect(await check()).toMatchObject({ state: 'unsupported', current: '0.1.0' })
  await ask(application, 'config:set', { key: 'updates.feedUrl', value: await serveReleases(feed) })
  // The refusal is read from the status, which is polled because the check may return before the
  // download has been judged.
  await check()
  const readStatus = () => ask(application, 'system:updateStatus')
  await expect.poll(readStatus).toMatchObject({ state: 'error', error: expect.stringContaining('not genuine') })
  expect(readdirSync(versions)).toEqual(['0.1.0'])

  writeFileSync(archive, genuine)
  // Each poll starts a check of its own, so the state left by the damaged archive gives way to the
  // new result.
  await expect.poll(check).toMatchObject({ state: 'downloaded', latest: '0.2.0' })
  expect(await ask(application, 'session:get', { sessionId })).toMatchObject({ state: 'running' })
  expect(readFileSync(join(installation, 'current'), 'utf8')).toBe('0.1.0')

  await page.getByRole('button', { name: 'Restart to update' }).click()
  expect(await application.ended()).toBe(0)
  expect(readFileSync(join(installation, 'current'), 'utf8')).toBe('0.2.0')
  const updated = await application.connect()
  expect(await ask(application, 'system:updateStatus')).toMatchObject({ current: '0.2.0' })
  await updated.getByText('Once upon a time').waitFor()
  await updated.getByText('And then?').waitFor()
})

/** The application as it was built, with links to what would only take time to pack. */
function fill(folder: string): void {
  cpSync(join(projectRoot, 'dist', 'main'), join(folder, 'dist', 'main'), {
    recursive: true,
    // Folders pass the filter too, which the recursive copy needs in order to go into them.
    filter: (path) => !path.endsWith('.map'),
  })
  for (const name of ['dist/page', 'dist/bridge', 'logo', 'node_modules']) {
    symlinkSync(join(projectRoot, name), join(folder, name))
  }
  // The packaged copy runs on the same Node as the tests.
  symlinkSync(process.execPath, join(folder, 'node'))
  writeFileSync(join(folder, 'start.mjs'), "await import('./dist/main/main.js')\n")
}
