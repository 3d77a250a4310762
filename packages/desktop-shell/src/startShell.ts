/*
 * Ties one browser process to the application's window, its questions and its embedded views.
 * Whatever needs the browser gets it through one private method, which waits for an ending browser
 * and starts another if none is held. Opening the window and asking a question raise a shared
 * window count before they request the browser and lower it when they fail or finish; at zero the
 * browser is told to end. The last window object is kept after closing, because its address and
 * place serve the next start.
 */
import { dirname, join } from 'node:path'
import { pageUrl } from './address.ts'
import { AppWindow } from './appWindow.ts'
import { BrowserProcess } from './browserProcess.ts'
import { createMemoryClipboard, desktopClipboard } from './clipboard.ts'
import { hasDisplay } from './display.ts'
import { EmbeddedBrowsers, type WindowTraits } from './embeddedViews.ts'
import { createEncryptionService } from './encryption.ts'
import { findInstallation, type Installation } from './installation.ts'
import { systemKeyHolder } from './keyHolders.ts'
import type { Launch } from './launchShell.ts'
import { loginItem } from './loginItem.ts'
import { openExternal } from './openExternal.ts'
import { PageStorage } from './pageStorage.ts'
import { askInWindow, questionUrl } from './question.ts'
import type {
  DesktopShell,
  EncryptionService,
  Rectangle,
  ShellOptions,
  ShellQuestion,
  ShellWindow,
  SystemClipboard,
  Tray,
  TrayOptions,
  WindowOptions,
} from './shell.ts'

/** The desktop's side of an application that has been launched. */
export function startShell(launch: Launch, options: ShellOptions): DesktopShell {
  return new Shell(launch, options)
}

class Shell implements DesktopShell {
  readonly appDataDir: string
  readonly version: string
  readonly packaged: boolean
  readonly installation: Installation | undefined
  readonly resourcesDir: string
  readonly encryption: EncryptionService
  readonly clipboard: SystemClipboard
  readonly views: EmbeddedBrowsers
  readonly loginItem = loginItem
  readonly #launch: Launch
  readonly #log: ShellOptions['log']
  readonly #storage: PageStorage
  /**
   * Holds the promise, not the process, so that callers arriving during a start share it. It
   * becomes undefined when the browser has ended.
   */
  #browser: Promise<BrowserProcess> | undefined
  #window: AppWindow | undefined
  /** Windows that are open or about to open. */
  #windowCount = 0
  /** Resolves when the browser of the last windows has ended. */
  #ending: Promise<void> | undefined
  /** The traits that the last window had. */
  #traits: WindowTraits | undefined

  constructor(launch: Launch, { version, folder, log, onKeyLost }: ShellOptions) {
    this.appDataDir = launch.appDataDir
    this.installation = findInstallation(folder)
    // An installed release's own version wins over the one passed in; without an installation the
    // passed one stands.
    this.version = this.installation?.release.version ?? version
    this.packaged = this.installation !== undefined
    this.resourcesDir = join(folder, 'logo')
    this.encryption = createEncryptionService({
      folder: launch.appDataDir,
      // A folder of its own keeps its key with it, so that tests leave the person's keychain alone.
      systemHolder: process.env['LOOMDESK_APP_DATA_DIR'] ? undefined : systemKeyHolder(),
      log,
      onKeyLost,
    })
    this.clipboard = launch.options.headless ? createMemoryClipboard() : desktopClipboard
    this.views = new EmbeddedBrowsers({
      browserOptions: launch.browserOptions,
      // Where a snap may go, too.
      folder: `${launch.browserOptions.profile}-partitions`,
      log,
      // Called later, not during construction: it needs the launch and browser fields, which are
      // assigned further down.
      describeWindow: () => this.#describeWindow(),
    })
    this.#launch = launch
    this.#log = log
    this.#storage = new PageStorage(join(launch.browserOptions.profile, 'page-storage.json'))
    // The first browser is already starting when the shell is built, so it gets the same handlers
    // as those started later.
    this.#browser = this.#followBrowser(launch.browser)
    // Callers that await the browser get its failure.
    this.#browser.catch(() => {})
  }

  onSecondInstance(listener: (launchArguments: readonly string[]) => Promise<void>): void {
    this.#launch.instance.onLaunch(listener)
  }

  async displays(): Promise<readonly Rectangle[]> {
    const screens = await this.#listScreens()
    // Renames the browser's left and top to x and y, and drops the pixel density.
    return screens.map(({ left: x, top: y, width, height }) => ({ x, y, width, height }))
  }

  async openWindow(options: WindowOptions): Promise<ShellWindow> {
    // A closed window also stays in the field, so only one that is not destroyed blocks a new one.
    if (this.#window && !this.#window.isDestroyed()) throw new Error('The window is already open.')
    // Counted before the first await: if a question closes meanwhile, the count goes from 2 to 1
    // and the browser stays up for this window.
    this.#windowCount++
    try {
      const browser = await this.#runningBrowser()
      const address = this.#pageAddress
      const target = await browser.open(address)
      const { server, options: launched } = this.#launch
      const unseenFolder = launched.headless ? join(this.appDataDir, 'saved') : undefined
      const needs = {
        browser,
        server,
        target,
        address,
        storage: this.#storage,
        log: this.#log,
        openExternal,
        unseenFolder,
      }
      const window = await AppWindow.open(options, needs)
      this.#window = window
      // From here on the closing of the window lowers the count; until then the catch below does.
      window.on('closed', () => {
        server.withdraw()
        this.#leaveBrowser()
      })
      return window
    } catch (error) {
      this.#leaveBrowser()
      throw error
    }
  }

  async ask(question: ShellQuestion): Promise<boolean> {
    this.#windowCount++
    try {
      return await askInWindow(question, {
        server: this.#launch.server,
        // The question's address matters only if a browser has to be started; a running one is
        // returned as it is.
        startBrowser: () => this.#runningBrowser(questionUrl),
        findSurroundings: async () => (await this.displays())[0]!,
        zoom: 1,
      })
    } finally {
      this.#leaveBrowser()
    }
  }

  async hasScreen(): Promise<boolean> {
    return this.#launch.options.headless || (await hasDisplay())
  }

  async openTray(options: TrayOptions): Promise<Tray> {
    // Agents still open pages when there is no window whose traits those could have.
    void this.#describeWindow().catch(() => {})
    const { openTray } = await import('./tray.ts')
    return openTray(options, this.#launch.options)
  }

  async enterMenu(): Promise<void> {
    if (!this.installation) return
    const { enterMenu } = await import('./menuEntry.ts')
    const icon = join(this.resourcesDir, 'icon.png')
    // The resources folder is "logo" inside the application's folder, so its parent is that folder
    // again.
    await enterMenu({ launcher: this.installation.launcher, folder: dirname(this.resourcesDir), icon })
  }

  openExternal(url: string): Promise<void> {
    return openExternal(url)
  }

  retire(): void {
    this.#launch.instance.retire()
  }

  async dispose(): Promise<void> {
    this.retire()
    // A browser that failed to start counts as none, so that the remaining steps still run.
    const browser = await this.#browser?.catch(() => undefined)
    await Promise.all([browser?.end(), this.views.dispose()])
    // Has to follow the end of the browser, since the place is written into the profile that the
    // browser uses.
    this.#window?.rememberPlace()
    this.#launch.server.close()
    this.#launch.instance.release()
  }

  async #listScreens(): Promise<readonly ScreenInfo[]> {
    const { devTools } = await this.#runningBrowser()
    try {
      return (await devTools.send<{ screenInfos: ScreenInfo[] }>('Emulation.getScreenInfos')).screenInfos
    } catch (error) {
      // Only the answer that the command is unknown leads to the substitute screen, which reaches
      // from -100000 to 100000 both ways; other failures go to the caller.
      if (!(error instanceof Error && error.message.includes("wasn't found"))) throw error
      // An older browser does not tell. Then no place may count as lost.
      return [{ left: -100_000, top: -100_000, width: 200_000, height: 200_000, devicePixelRatio: 1 }]
    }
  }

  async #describeWindow(): Promise<WindowTraits> {
    // With no window counted, the remembered traits will do and no browser is started for them.
    // While one is counted they are read afresh.
    if (this.#windowCount === 0 && this.#traits) return this.#traits
    const { devTools } = await this.#runningBrowser()
    const { userAgent } = await devTools.send<{ userAgent: string }>('Browser.getVersion')
    // The densest screen decides: densities of 1 and 2 give 2, and the result never falls below 1.
    const densities = (await this.#listScreens()).map(({ devicePixelRatio }) => devicePixelRatio)
    // Tests run a window that nobody sees, and sites treat those who say so differently.
    this.#traits = { userAgent: userAgent.replace('Headless', ''), density: Math.max(1, ...densities) }
    return this.#traits
  }

  get #pageAddress(): string {
    return this.#window?.address ?? pageUrl
  }

  /** The browser ends with its last window, and starts again with the next. */
  async #runningBrowser(address = this.#pageAddress): Promise<BrowserProcess> {
    // Without this wait a caller could be handed the browser that is just shutting down.
    await this.#ending
    // Nothing is awaited between the check and the assignment, so two callers at once cannot start
    // two browsers.
    return (this.#browser ??= this.#startBrowser(address))
  }

  #startBrowser(address: string): Promise<BrowserProcess> {
    // Must come before the start: the new browser opens its window at the place found in the
    // profile.
    this.#window?.rememberPlace()
    return this.#followBrowser(BrowserProcess.start(this.#launch.browserOptions, address))
  }

  #leaveBrowser(): void {
    // Lowers first, then compares: from 2 to 1 the browser stays, from 1 to 0 it is ended.
    if (--this.#windowCount > 0) return
    // Some browsers keep running without a window.
    this.#ending = this.#browser?.then((browser) => browser.end()).catch(() => {})
  }

  async #followBrowser(starting: Promise<BrowserProcess>): Promise<BrowserProcess> {
    // A failed start rejects here, before any handler is attached, and the rejection reaches those
    // who await the browser.
    const browser = await starting
    // Nobody hears of the end before this, so nobody can have started the next one by then.
    void browser.ended.then(() => (this.#browser = undefined))
    browser.onPartDied((reason) => this.#log.error({ reason }, 'A process of the browser has died'))
    return browser
  }
}

interface ScreenInfo {
  left: number
  top: number
  width: number
  height: number
  devicePixelRatio: number
}
