/*
 * Checks how the window and its processes survive being closed, crashed, killed and started twice.
 * Each test makes its own `Computer`, whose data directory outlives a single launch, so a second
 * launch can be compared with what the first has left. The helpers at the end speak to the browser
 * over its debugging protocol to move, measure or crash a window. Signals strike the browser and
 * the application separately, to tell what each one recovers from.
 */
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { language } from '@loomdesk/ipc/areas/system'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test, vi } from 'vitest'
import { ConfigStore } from '../../src/main/platform/index.ts'
import { Computer } from '../support/application.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

test('the window opens where it was left, with the settings of last time', async () => {
  const computer = new Computer()
  const first = await computer.start()
  await first.page!.getByRole('heading', { name: 'LoomDesk' }).waitFor()
  await first.page!.evaluate(() => window.loomDesk?.invoke('config:set', { key: 'language', value: 'es' }))
  const place = { left: 40, top: 30, width: 1200, height: 700 }
  await changeWindow(first.page!, place)
  // The position has to be saved before the window is maximized, as it is the place to which the
  // second launch must return.
  await computer.hasSaved('window-state.json', '"x": 40')
  // Sent on its own, since the protocol does not accept a maximized state together with a position
  // or size.
  await changeWindow(first.page!, { windowState: 'maximized' })
  await computer.hasSaved('window-state.json', '"isMaximized": true')
  await first.page!.keyboard.down('Control')
  // Five turns with Control held have to bring both the setting and the page itself to 1.5.
  for (let turned = 0; turned < 5; turned++) await first.page!.mouse.wheel(0, -100)
  await first.page!.keyboard.up('Control')
  await expect.poll(() => readSize(first.page!)).toEqual([1.5, 1.5])

  await first.page!.close()
  expect(await first.ended()).toBe(0)

  const { page } = await computer.start()
  expect(await page!.evaluate(() => window.loomDesk?.invoke('config:get', { key: 'language' }))).toBe('es')
  expect(await readWindow(page!)).toMatchObject({ windowState: 'maximized' })
  expect(await readSize(page!)).toEqual([1.5, 1.5])
  // Leaving the maximized state shows whether the earlier place was kept beneath it: 40, 30, 1200
  // by 700.
  await changeWindow(page!, { windowState: 'normal' })
  expect(await readWindow(page!)).toMatchObject(place)

  await page!.getByRole('button', { name: 'Nueva sesión' }).waitFor()
  // As another process on the same data directory would.
  await new ConfigStore(join(computer.dataDir, 'config.json')).set(language, 'en')
  // The open window has to follow the change in the file without being loaded again.
  await page!.getByRole('button', { name: 'New session' }).waitFor()
})

test('a page that crashes comes back, and one that crashes again asks first', async () => {
  const computer = new Computer()
  const application = await computer.start()
  await crash(application.page!)
  const reloaded = await application.connect()
  await reloaded.getByRole('heading', { name: 'LoomDesk' }).waitFor()

  await crash(reloaded)
  // The question stands in a page of its own, so all pages are searched, and its button may be in
  // either language.
  const question = await application.findPage((page) =>
    page.getByRole('button', { name: /Reload|Recargar/ }).isVisible(),
  )
  await question.getByRole('button', { name: /Reload|Recargar/ }).click()
  await (await application.connect()).getByRole('heading', { name: 'LoomDesk' }).waitFor()
  expect(computer.readLog()).toContain("The main window's page has crashed")
})

test.skipIf(process.platform === 'win32')(
  'when the browser dies while a command runs, the window is back with its session, where the turn ends',
  async () => {
    const server = await startModelServer()
    onTestFinished(() => server.close())
    const computer = new Computer()
    const projectPath = join(computer.folder, 'shop')
    mkdirSync(projectPath)
    // Keeps the command, and with it the turn, running until the test writes the file.
    const wait = 'until [ -e go.txt ]; do sleep 0.1; done'
    server.play({ build: [['I build it.', { call: 'run_commands', input: { commands: [wait] } }], 'It is built.'] })
    const application = await computer.start()
    await connectModels(application, server.url)
    const { id: sessionId } = await ask(application, 'session:create', { projectPath, environmentId: 'local' })
    // No step of this test answers a question about permission, so the command has to run without
    // one.
    await ask(application, 'session:setMode', { sessionId, mode: 'yolo' })
    const page = application.page!
    await page.reload()
    await page.getByRole('textbox', { name: 'Message' }).fill('Build')
    await page.keyboard.press('Enter')
    await page.getByText('I build it.').waitFor()
    // A newer one, which a page shows that does not know better.
    await ask(application, 'session:create', { projectPath, environmentId: 'local' })

    // Hits the browser alone. The application, and the command it runs, live on and open a new
    // window.
    application.signalBrowser('SIGKILL')
    const reopened = await application.connect()
    await reopened.getByText('I build it.').waitFor()
    writeFileSync(join(projectPath, 'go.txt'), '')
    // Exactly one, so the end of the turn is neither lost nor shown twice after the reconnection.
    await expect.poll(() => reopened.getByText('It is built.').count()).toBe(1)
  },
)

test.skipIf(process.platform === 'win32')(
  'a failure that nobody waited for is logged and told once, and the application goes on',
  async () => {
    const failOnSignal = `process.on('SIGUSR2', () => Promise.reject(new Error('The pipe has burst')))`
    // Loads the handler into the application's own process. It is encoded because Node splits this
    // variable at spaces, and the code contains some.
    vi.stubEnv('NODE_OPTIONS', `--import=data:text/javascript,${encodeURIComponent(failOnSignal)}`)
    onTestFinished(() => void vi.unstubAllEnvs())
    const computer = new Computer()
    const application = await computer.start()
    await application.page!.getByRole('heading', { name: 'LoomDesk' }).waitFor()
    const notices = application.page!.getByText('The pipe has burst')
    // A log with two occurrences splits into three pieces, so one is taken off.
    const countLogged = () => computer.readLog().split('Something has failed that nobody waited for').length - 1
    for (const count of [1, 2]) {
      application.process.kill('SIGUSR2')
      // Waits for each failure to be logged before the next signal, because equal signals that are
      // still pending can merge into one.
      await expect.poll(countLogged).toBe(count)
    }
    await notices.waitFor()
    // Two failures were logged, yet the person sees one notice.
    expect(await notices.count()).toBe(1)
  },
)

test.skipIf(process.platform === 'win32')(
  'what pages have stored last is there after a crash, also where the browser is too busy to save it at once',
  async () => {
    const computer = new Computer()
    const first = await computer.start()
    await first.page!.evaluate(() => {
      localStorage.setItem('draft', 'Half a sen')
      window.loomDesk!.keepStored('draft')
    })
    // Waits until the application has its own copy, since the browser's storage cannot be relied
    // on from here.
    await computer.hasSaved('browser/page-storage.json', 'Half a sen')
    // The browser is frozen first, so it can write nothing more when the application is killed
    // right after.
    first.signalBrowser('SIGSTOP')
    first.process.kill('SIGKILL')
    await first.ended()
    const second = computer.launch()
    // Gives the second launch time to meet the old browser while it is still frozen. It wakes only
    // afterwards.
    await sleep(3000)
    first.signalBrowser('SIGCONT')
    const page = await second.connect()
    expect(await page.evaluate(() => localStorage.getItem('draft'))).toBe('Half a sen')
  },
)

test('of two launches at once, one shows the window and the other ends', async () => {
  const computer = new Computer()
  const launches = [computer.launch(), computer.launch()]
  // Each promise yields its launch, so the race tells which one has ended, and the other must be
  // the one that runs.
  const ended = await Promise.race(launches.map((launch) => launch.ended().then(() => launch)))
  const running = launches.find((launch) => launch !== ended)!
  expect(ended.process.exitCode).toBe(0)
  // Polled because the last output may arrive after the exit. The exact match allows no further
  // line.
  await expect.poll(() => ended.output).toBe('LoomDesk is already running and shows its window.\n')
  await (await running.connect()).getByRole('heading', { name: 'LoomDesk' }).waitFor()
  expect(await running.pages()).toHaveLength(1)
})

test.skipIf(process.platform === 'win32')(
  'the application keeps its own files to the person, saves those they want, and quits in order with its terminal',
  async () => {
    const computer = new Computer()
    const application = await computer.start()
    // The mask removes the bits for the file type. What is left, 0o700, gives access to the owner
    // and to nobody else.
    for (const folder of [computer.dataDir, computer.appDataDir]) expect(statSync(folder).mode & 0o777).toBe(0o700)
    // The name has an accent, a space and a percent sign but no extension. The filter supplies
    // that, so it is saved as `año 5%.txt`.
    const file = {
      defaultName: 'año 5%',
      contentsBase64: btoa('Hello'),
      filters: [{ name: 'Text', extensions: ['txt'] }],
    }
    const { path = '' } = await ask(application, 'system:saveFile', file)
    expect([basename(path), readFileSync(path, 'utf8')]).toEqual(['año 5%.txt', 'Hello'])
    // The signal a process gets when its terminal closes. By default it would kill the process, so
    // exit code 0 shows that the application has handled it.
    application.process.kill('SIGHUP')
    expect(await application.ended()).toBe(0)
  },
)

/** How large the interface is, by its setting and on the screen. */
const readSize = (page: Page) =>
  page.evaluate(async () => [await window.loomDesk?.invoke('config:get', { key: 'ui.zoom' }), devicePixelRatio])

interface WindowBounds {
  left?: number
  top?: number
  width?: number
  height?: number
  windowState?: string
}

/** Moves the window as a person does. */
async function changeWindow(page: Page, bounds: object): Promise<void> {
  const session = await page.context().newCDPSession(page)
  // Asks for the window that holds this page, whose id the next command needs.
  const { windowId } = await session.send('Browser.getWindowForTarget')
  await session.send('Browser.setWindowBounds', { windowId, bounds })
}

async function readWindow(page: Page): Promise<WindowBounds> {
  const session = await page.context().newCDPSession(page)
  return (await session.send('Browser.getWindowForTarget')).bounds
}

async function crash(page: Page): Promise<void> {
  const session = await page.context().newCDPSession(page)
  // Listens before the crash is sent, or the event could pass unnoticed.
  const crashed = page.waitForEvent('crash')
  // The page is gone before it can answer.
  session.send('Page.crash').catch(() => {})
  await crashed
}
