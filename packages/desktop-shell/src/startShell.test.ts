/*
 * Runs the shell with a real browser but no display, and looks at one window from both sides.
 * `shell` and `window` are the application's side; `tester` steers the same browser over its
 * DevTools port, and `page` is what it finds in the window. What the page asks of the application
 * lands in `requests`, `asked` and `confirmClose`, which are emptied before each test. Later tests
 * restart the browser and assign the shared variables anew, so a test may rely on what an earlier
 * one left.
 */
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { lstatSync, mkdirSync, readFileSync, readlinkSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium, type Browser, type Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { pageOrigin, pageUrl } from './address.ts'
import type { AppWindow } from './appWindow.ts'
import type { DesktopShell, ShellWindow, WindowOptions } from './index.ts'
import { startShell } from './index.ts'
import { launchShell } from './launchShell.ts'

// One browser serves all tests, in this order: the last ones crash its page and close its window.
const folder = useFolder(afterAll)
/**
 * Not emptied between tests: the test that crashes the GPU process expects the single error of the
 * whole run so far.
 */
const log = { warn: vi.fn<() => void>(), error: vi.fn<() => void>() }
const requests: unknown[][] = []
const asked: string[] = []
const confirmClose = vi.fn<() => Promise<boolean>>()
let shell: DesktopShell
let window: ShellWindow
let tester: Browser
let page: Page

interface Bridge {
  invoke(channel: string, argument?: unknown): Promise<unknown>
  invokeAhead(channel: string, argument?: unknown): Promise<unknown>
  onEvent(listener: (event: unknown) => void): () => void
  getFilePath(file: unknown): Promise<string>
}
/**
 * These names exist in the page, not here. The declarations give types to the functions that
 * `evaluate` runs there; `events` and `stopListening` come from `first.js`.
 */
declare const loomDesk: Bridge
declare const events: unknown[]
declare function stopListening(): void
declare const location: { href: string; hash: string }
declare const history: { replaceState(state: null, title: '', address: string): void }
declare const devicePixelRatio: number
declare function open(url: string): void

const start = async () => {
  // Port 0 has the browser choose a free port, which it writes into the file that `connect` reads.
  const launch = await launchShell({
    applicationName: 'loomdesk',
    launchArguments: ['--remote-debugging-port=0'],
    headless: true,
    crashDumpsDir: join(folder, 'crash-dumps'),
  })
  if (!launch) throw new Error('Another instance runs.')
  return startShell(launch, { version: '1.2.3', folder: import.meta.dirname, log })
}

/** Changing the zoom opens another page for a moment. */
const findPage = () => {
  const pages = tester.contexts().flatMap((context) => context.pages())
  return pages.find((one) => one.url().startsWith(pageUrl))!
}

const windowOptions: WindowOptions = {
  title: 'Test',
  bounds: { width: 900, height: 600, x: 100, y: 50 },
  maximized: false,
  page: { folder: join(folder, 'page') },
  bridgeScript: `
    const { invoke, invokeAhead, onEvent, getFilePath } = shell
    shell.expose('loomDesk', { invoke, invokeAhead, onEvent, getFilePath })`,
  async onRequest(channel, argument) {
    // Noted before the failure below, so a call that fails is recorded too.
    requests.push([channel, argument])
    if (channel === 'fail') throw new TypeError('⟦i18n:errors.full⟧ The disk is full.')
    return argument
  },
  decideNavigation(url) {
    asked.push(url)
    // Nothing is ever opened outside, so the tests start no other browser on the machine.
    return { action: 'deny', openExternal: false }
  },
  confirmClose,
}

beforeAll(async () => {
  vi.stubEnv('LOOMDESK_APP_DATA_DIR', join(folder, 'data'))
  // Made before the shell starts and with wider rights than it should keep, for the test of the
  // folder's mode.
  mkdirSync(join(folder, 'data'), { mode: 0o755 })
  mkdirSync(join(folder, 'page'))
  // The frames' order matters to later tests: 0 is the page itself, 1 is `first.html`, 2 is the
  // sandboxed document with a link of its own.
  writeFileSync(
    join(folder, 'page', 'index.html'),
    `<script src="first.js"></script>
    <a id="link" href="https://example.com/link">link</a> <a id="mail" href="mailto:a@example.com">mail</a>
    <iframe src="first.html"></iframe>
    <iframe sandbox="allow-scripts allow-popups" srcdoc="<a target=_blank href='https://example.com/frame'>link</a>"></iframe>`,
  )
  writeFileSync(join(folder, 'page', 'first.html'), 'frame')
  // Assigned without a declaration, `events` and `stopListening` become globals that later scripts
  // can reach. The call of `first` records that the bridge was there for the page's first script,
  // and that it was frozen.
  writeFileSync(
    join(folder, 'page', 'first.js'),
    `events = []
    stopListening = loomDesk.onEvent((event) => events.push(event))
    loomDesk.invoke('first', Object.isFrozen(loomDesk))`,
  )
  shell = await start()
  window = await shell.openWindow(windowOptions)
  // Sent without waiting for the page to listen. A later test expects that it was kept.
  window.send('early')
  tester = await connect()
  page = tester.contexts()[0]!.pages()[0]!
  // Without a listener, the tester would answer in the shell's place.
  page.on('dialog', () => {})
  await page.waitForLoadState()
})

beforeEach(() => {
  requests.length = 0
  asked.length = 0
  // The reset also drops answers that a test has set. The default is no, so a window that asks
  // stays open.
  confirmClose.mockReset().mockResolvedValue(false)
})

afterAll(async () => {
  await tester.close()
  await shell.dispose()
  vi.unstubAllEnvs()
})

function connect(): Promise<Browser> {
  // The port stands in the file's first line. It is read anew for each connection, as a restarted
  // browser may have chosen another. Without the file this throws at once instead of rejecting.
  const [port] = readFileSync(join(folder, 'data', 'browser', 'DevToolsActivePort'), 'utf8').split('\n')
  return chromium.connectOverCDP(`http://127.0.0.1:${port}`)
}

test.skipIf(process.platform === 'win32')('other users cannot enter the folder, though it was there before', () => {
  // The mask leaves the permission bits: a folder's mode of 0o40700 becomes 0o700. It was created
  // with 0o755.
  expect(statSync(join(folder, 'data')).mode & 0o777).toBe(0o700)
})

test('values cross the bridge as they are', async () => {
  // Null, zero and the empty text would be lost to a check for truth. U+2028 and `</script>` can
  // break a value that is pasted into a script.
  const values = [null, 0, '', 'ü \u2028 </script>', { list: [1, { deep: true }] }]
  const echo = (value: unknown) => page.evaluate((argument) => loomDesk.invoke('echo', argument), value)
  for (const value of values) expect(await echo(value)).toEqual(value)
  // Compared inside the page, so the way in which the tester hands over `undefined` plays no part.
  expect(await page.evaluate(async () => [await loomDesk.invoke('echo')].includes(undefined))).toBe(true)
  // Made in the page, since the tester takes ten seconds to hand in so much.
  const isWhole = page.evaluate(async () => {
    const long = 'x'.repeat(3_000_000)
    return (await loomDesk.invoke('echo', long)) === long
  })
  expect(await isWhole).toBe(true)
})

test('a handler that fails reaches the page with its message whole', async () => {
  const failure = page.evaluate(() => loomDesk.invoke('fail').catch((error: Error) => error.message))
  // The class of the error does not cross: a `TypeError` was thrown, and the page reads `Error`.
  expect(await failure).toBe("Error invoking remote method 'fail': Error: ⟦i18n:errors.full⟧ The disk is full.")
})

test('the page learns where a file lies that a person gives it, and nothing of others', async () => {
  const path = join(folder, 'page', 'first.js')
  await page.evaluate(`document.body.append(Object.assign(document.createElement('input'), { type: 'file' }))`)
  // The tester itself would hand in a copy.
  const devTools = await tester.contexts()[0]!.newCDPSession(page)
  // The protocol hands out node numbers relative to a document that was asked for first, so
  // `DOM.querySelector` depends on this call.
  const { root } = await devTools.send('DOM.getDocument')
  const { nodeId } = await devTools.send('DOM.querySelector', { nodeId: root.nodeId, selector: 'input' })
  await devTools.send('DOM.setFileInputFiles', { nodeId, files: [path] })
  // The handle leaves both files in the page, where `find` picks one by its index. As plain values
  // they would not survive the way to the tester and back.
  const files = await page.evaluateHandle<unknown[]>(
    `[document.querySelector('input').files[0], new File([], 'made.txt')]`,
  )
  const find = (index: number) =>
    files.evaluate((all, place) => loomDesk.getFilePath(all[place]).catch(() => ''), index)
  // The file from the disk has a path. The one that a script made is refused, which `find` turns
  // into an empty text.
  expect([await find(0), await find(1)]).toEqual([path, ''])
})

test('what is pressed and turned over a document in a frame reaches the page, also where no script may run', async () => {
  await page.evaluate(`
    heard = []
    for (const type of ['wheel', 'keydown']) {
      document.addEventListener(type, ({ ctrlKey, deltaY, key }) => ctrlKey && heard.push(deltaY ?? key))
    }
    frame = Object.assign(document.createElement('iframe'), { sandbox: '', srcdoc: 'Hello' })
    frame.style = 'position: fixed; inset: 0; width: 100%; height: 100%'
    document.body.append(frame)
  `)
  await page.mouse.move(200, 200)
  await page.keyboard.down('Control')
  // Turns again at each attempt, since the first ones may come before the frame is ready. That is
  // why the check below looks for one -100 among possibly several.
  const turn = async () => {
    await page.mouse.wheel(0, -100)
    return page.evaluate('heard')
  }
  await expect.poll(turn).toContain(-100)
  await page.keyboard.up('Control')
  // Only now does the browser know that a click there is meant for the frame.
  await page.mouse.click(200, 200)
  // Keys go to whatever has the focus, so the presses below have to wait until the newest frame
  // has it.
  await expect.poll(() => page.frames().at(-1)!.evaluate('document.hasFocus()')).toBe(true)
  await page.evaluate('heard = []')
  await page.keyboard.down('Control')
  await page.keyboard.press('c')
  // A script of the document could only pretend.
  await page.evaluate('postMessage({ forwarded: "keydown", details: { ctrlKey: true, key: "x" } })')
  await page.keyboard.press('k')
  await page.keyboard.up('Control')
  // Neither Control itself, nor Control+C, nor the pretended `x` may be among them. As `k` was
  // pressed last, anything else that was passed on would stand before it.
  await expect.poll(() => page.evaluate('heard')).toEqual(['k'])
  await page.evaluate('frame.remove()')
})

test('no key and no menu of the browser comes into the window, and text can be edited as ever', async () => {
  await page.evaluate(`
    kept = []
    // Once everybody else has heard of it.
    const note = (event) => setTimeout(() => event.defaultPrevented || kept.push(event.key ?? event.type))
    for (const type of ['keydown', 'contextmenu']) document.addEventListener(type, note)
    document.body.append(document.createElement('textarea'))
    document.querySelector('textarea').focus()
  `)
  // Keys that the browser would act on itself. The page has to find their default prevented, while
  // the three that are added below must come through.
  const browserKeys = ['Control+f', 'Control+Shift+P', 'Control+r', 'Control+F4', 'F3', 'F5', 'F7', 'Shift+Escape']
  for (const key of [...browserKeys, 'f', 'Escape', 'Control+v']) await page.keyboard.press(key)
  await page.mouse.click(850, 550, { button: 'right' })
  await page.locator('textarea').click({ button: 'right' })
  // Pressing Control or Shift is a `keydown` of its own and would clutter the list.
  const pressed = () => page.evaluate<string[]>('kept.filter((one) => !["Control", "Shift"].includes(one))')
  // Control+F is missing and the bare `f` is there. Of the two right clicks, the one outside the
  // text field was prevented, so a single `contextmenu` remains.
  await expect.poll(pressed).toEqual(['f', 'Escape', 'v', 'contextmenu'])
  await page.evaluate('document.querySelector("textarea").remove()')
})

test('a file is saved whatever its kind, and the page hears where', async () => {
  // The byte 255 never occurs in UTF-8, so content that was treated as text on its way would come
  // out changed.
  const content = Buffer.from([0, 255, 10])
  // The first name has a letter beyond ASCII, a space and a percent sign, which a careless way
  // through a URL would alter. The others are kinds that a browser might show or warn of instead
  // of saving.
  for (const name of ['año 5%.json', 'page.html', 'run.sh', 'setup.exe']) {
    const path = await window.saveFile({ name, content })
    expect(path).toBe(join(folder, 'data', 'saved', name))
    expect(readFileSync(path!)).toEqual(content)
  }
})

test('events arrive in order, from the first one on, and not after the page has stopped listening', async () => {
  expect(await page.evaluate(() => events)).toEqual(['early'])
  await page.evaluate(() => {
    events.length = 0
    const stop = loomDesk.onEvent((event) => {
      events.push(['second', event])
      stop()
    })
  })
  for (const event of [1, 2, 3]) window.send(event)
  // The answer to this call comes after the events that were sent before it, so it serves as the
  // signal that they have arrived.
  await page.evaluate(() => loomDesk.invoke('echo'))
  // Both listeners hear 1. The second then ends its own subscription in the middle of the
  // delivery, and the first still gets 2 and 3.
  expect(await page.evaluate(() => events)).toEqual([1, ['second', 1], 2, 3])

  await page.evaluate(() => stopListening())
  window.send('unheard')
  await page.evaluate(() => loomDesk.invoke('echo'))
  await page.evaluate(() => loomDesk.onEvent((event) => events.push(event)))
  // Still the four entries from above: events are kept for the first listener, not for one that
  // comes after a pause.
  expect(await page.evaluate(() => events)).toHaveLength(4)
})

test('a call that was made ahead serves the page once, and not after an event', async () => {
  await page.reload()
  // The reload has made `first.js` call again, which does not belong to what is counted here.
  requests.length = 0
  await page.evaluate(async () => {
    void loomDesk.invokeAhead('list', { all: true })
    await loomDesk.invoke('list', { all: false })
    await loomDesk.invoke('list', { all: true })
  })
  // Three calls in the page, two requests: `{ all: false }` does not match the call made ahead and
  // goes out, while `{ all: true }` takes the answer that is already on its way. `splice(0)` also
  // empties the list for the next check.
  expect(requests.splice(0)).toEqual([
    ['list', { all: true }],
    ['list', { all: false }],
  ])
  await page.evaluate(() => loomDesk.invoke('list', { all: true }))
  // The answer was used up above, so the same call goes out again.
  expect(requests.splice(0)).toHaveLength(1)

  await page.evaluate(() => loomDesk.invokeAhead('list'))
  window.send('The list has changed.')
  // The event has come when this is answered.
  await page.evaluate(() => loomDesk.invoke('echo'))
  await page.evaluate(() => loomDesk.invoke('list'))
  // The second `list` would be missing if the answer from before the event had still been used.
  expect(requests.map(([channel]) => channel)).toEqual(['list', 'echo', 'list'])
})

test('a reloaded page has its bridge before its first script, and the old one is gone', async () => {
  // The tester hears of it in its own time.
  await Promise.all([page.waitForEvent('load'), window.page.reload()])
  // One entry means that `first.js` ran once and found a frozen bridge at once.
  expect(requests).toEqual([['first', true]])
  window.send('once')
  await page.evaluate(() => loomDesk.invoke('echo'))
  // The reload began a new list. An old bridge that still listened could make the event appear
  // twice.
  expect(await page.evaluate(() => events)).toEqual(['once'])
})

test('no frame and no other page has the bridge', async () => {
  // `typeof` gives 'undefined' for a name that does not exist, where reading it would throw.
  const bridges = () => Promise.all(page.frames().map((frame) => frame.evaluate(() => typeof loomDesk)))
  expect(await bridges()).toEqual(['object', 'undefined', 'undefined'])
  await page.goto('data:text/html,elsewhere')
  expect(await bridges()).toEqual(['undefined'])
  // Coming back to its own address gives the page the bridge again, and its frames still have
  // none.
  await page.goto('http://loomdesk.localhost/')
  expect(await bridges()).toEqual(['object', 'undefined', 'undefined'])
})

test('no call to another browser leaves the window', async () => {
  // Plays the STUN server that a call would ask for its public address. Any packet that arrives
  // here has left the window.
  const outside = createSocket('udp4').bind(0, '127.0.0.1')
  await once(outside, 'listening')
  const search = page.evaluate(`new Promise(async (resolve) => {
    const call = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${outside.address().port}' }] })
    call.onicegatheringstatechange = () => call.iceGatheringState === 'complete' && resolve('no way found')
    call.createDataChannel('data')
    await call.setLocalDescription()
  })`)
  // If a packet came first, the race would give the message's arguments instead of this text. The
  // search ends when the browser has finished gathering addresses.
  expect(await Promise.race([search, once(outside, 'message')])).toBe('no way found')
  outside.close()
})

test('links lead out of the window, and the page stays', async () => {
  await page.click('#link')
  await page.click('#link', { modifiers: ['Control'] })
  await page.click('#mail')
  await page.frames()[2]!.click('a')
  await page.evaluate(() => open('https://example.com/script'))
  // The navigation is refused, which the tester reports as an error. What counts is that the shell
  // asked about the address.
  await page.goto('file:///etc/hosts').catch(() => {})
  await expect.poll(() => asked).toHaveLength(5)
  // Six attempts, five questions: the `mailto:` link is not put to `decideNavigation`. The plain
  // click and the one with Control both ask.
  expect(asked).toEqual([
    'https://example.com/link',
    'https://example.com/link',
    'https://example.com/frame',
    'https://example.com/script',
    'file:///etc/hosts',
  ])
  // The click with Control, the link with `target=_blank` and `open` could each have left another
  // page behind.
  await expect.poll(() => tester.contexts()[0]!.pages()).toEqual([page])
  expect(await page.evaluate(() => loomDesk.invoke('echo', location.href))).toBe('http://loomdesk.localhost/')
})

test('the window asks before the person closes it, and never when its page only loads again', async () => {
  await page.reload()
  await page.click('#link')
  expect(confirmClose).not.toHaveBeenCalled()
  // Closes as a person would, with the page's `beforeunload` handlers running, and does not wait
  // for the page to go. Without the option the tester would close it unasked.
  await page.close({ runBeforeUnload: true })
  await expect.poll(() => confirmClose).toHaveBeenCalledOnce()
  expect(await page.evaluate(() => loomDesk.invoke('echo', 'still open'))).toBe('still open')
})

test('while the page is dead, a window of its own asks, and a reload brings the page back', async () => {
  const gone = vi.fn<(details: unknown) => void>()
  window.page.on('render-process-gone', gone)
  window.page.forceCrash()
  await expect.poll(() => gone).toHaveBeenCalledExactlyOnceWith({ reason: 'crashed', exitCode: expect.any(Number) })

  for (const answer of ['Reload', 'Not now']) {
    // Waiting begins before the question is asked, since the event could otherwise pass unheard.
    const opened = tester.contexts()[0]!.waitForEvent('page')
    const accepted = window.ask({ title: 'Stopped', message: 'Reload <it>?', accept: 'Reload', refuse: 'Not now' })
    const question = await opened
    // The angle brackets are visible, so the message is shown as text and not read as markup.
    expect(await question.getByText('Reload <it>?').isVisible()).toBe(true)
    // The window may be gone before the click has ended. Its answer says whether it came.
    const clicked = question.getByRole('button', { name: answer }).click()
    clicked.catch(() => {})
    expect(await accepted).toBe(answer === 'Reload')
  }

  await window.page.reload()
  // The list was empty when the test began, so the entry comes from `first.js` running in the
  // revived page.
  expect(requests).toEqual([['first', true]])
})

test('the log tells of a process of the browser that has died, although the window goes on', async () => {
  const browser = await tester.newBrowserCDPSession()
  await browser.send('Browser.crashGpuProcess')
  const reason = expect.stringContaining('GPU process exited unexpectedly')
  // Earlier tests share this log, so exactly one call also says that the crash of the page was not
  // reported as an error here.
  await expect.poll(() => log.error).toHaveBeenCalledExactlyOnceWith({ reason }, 'A process of the browser has died')
})

test('the next start opens the window as it was, and un-maximising gives the earlier size', async () => {
  window.maximize()
  await expect.poll(() => window.isMaximized()).toBe(true)
  // While maximised, the window still knows the 900 by 600 at 100, 50 that it goes back to.
  expect(window.normalBounds()).toEqual(windowOptions.bounds)
  expect(window.bounds()).not.toEqual(windowOptions.bounds)
  const closed = vi.fn<() => void>()
  window.on('closed', closed)
  await tester.close()
  await shell.dispose()
  expect(closed).toHaveBeenCalledOnce()
  // The window object keeps its last state after the browser has gone, so the application can
  // still store it.
  expect(window.isMaximized()).toBe(true)

  // What a power cut leaves in the browser's folder. It counts as a lock when the machine has got another name since.
  symlinkSync('another-name-1', join(folder, 'data', 'browser', 'SingletonLock'))
  shell = await start()
  expect(await shell.displays()).toEqual([{ x: 0, y: 0, width: 1920, height: 1080 }])
  // The bounds are given together with `maximized`, and `restore` below has to lead back to
  // exactly these.
  window = await shell.openWindow({ ...windowOptions, maximized: true })
  expect(window.isMaximized()).toBe(true)
  window.restore()
  await expect.poll(() => window.isMaximized()).toBe(false)
  expect(window.bounds()).toEqual(windowOptions.bounds)
})

test('after the browser has died, the window opens again at the same address, in the size that is wanted', async () => {
  tester = await connect()
  await findPage().evaluate(() => history.replaceState(null, '', '#here'))
  // The window hears of it a moment later than the page.
  await expect.poll(() => (window as ShellWindow & Pick<AppWindow, 'address'>).address).toContain('#here')
  const closed = vi.fn<() => void>()
  window.on('closed', closed)
  // The lock is a symbolic link whose target is the machine's name, a hyphen and the process
  // number. The name may contain hyphens itself, so the last part is taken: `my-host-4242` gives
  // 4242.
  const lock = readlinkSync(join(folder, 'data', 'browser', 'SingletonLock'))
  process.kill(Number(lock.split('-').at(-1)), 'SIGKILL')
  await expect.poll(() => closed).toHaveBeenCalledOnce()
  expect(window.hasCrashed()).toBe(true)

  // The same shell starts a new browser here; `start` is not called again.
  window = await shell.openWindow({ ...windowOptions, zoom: 1.25 })
  tester = await connect()
  page = findPage()
  expect(await page.evaluate(() => location.hash)).toBe('#here')
  const readSize = () => page.evaluate(() => devicePixelRatio)
  await expect.poll(readSize).toBeCloseTo(1.25)
  window.setZoom(1.5)
  // Follows the other change without a pause. The last one has to win, however the two overlap.
  window.setZoom(0.85)
  await expect.poll(readSize).toBeCloseTo(0.85)
})

test('no browser stays when the window has closed; it comes back for a question, and for the next window', async () => {
  const lock = join(folder, 'data', 'browser', 'SingletonLock')
  const closeWindow = async () => {
    window.close()
    // The browser holds the lock while it runs. `lstatSync` looks at the link itself: its target
    // is no real file, so `statSync` would call it missing even with the browser alive.
    await expect.poll(() => lstatSync(lock, { throwIfNoEntry: false })).toBeUndefined()
  }
  await closeWindow()
  const accepted = shell.ask({ title: 'Quit?', message: 'An agent works.', accept: 'Quit', refuse: 'Cancel' })
  // The question starts a browser, which takes a while. Until its port can be read and reached,
  // `connect` fails and is tried again.
  tester = await vi.waitFor(connect, { timeout: 60_000 })
  const listPages = () => tester.contexts().flatMap((context) => context.pages())
  await expect.poll(() => listPages().map((each) => each.url())).toEqual([`${pageOrigin}/question`])
  const clicked = listPages()[0]!.getByRole('button', { name: 'Quit' }).click()
  clicked.catch(() => {})
  expect(await accepted).toBe(true)

  window = await shell.openWindow(windowOptions)
  tester = await connect()
  // The address has outlived two closings of the browser, and the question in between has not
  // taken its place.
  expect(await findPage().evaluate(() => location.hash)).toBe('#here')
})
