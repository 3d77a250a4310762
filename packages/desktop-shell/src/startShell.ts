import { chmodSync, mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { isSea } from 'node:sea'
import { pageUrl } from './address.ts'
import { AppWindow } from './appWindow.ts'
import { findBrowser } from './browser.ts'
import { BrowserProcess, type BrowserOptions } from './browserProcess.ts'
import { hasDisplay } from './display.ts'
import { createEncryptionService } from './encryption.ts'
import { becomeInstance, type Instance } from './instance.ts'
import { systemKeyHolder } from './keyHolders.ts'
import { openExternal } from './openExternal.ts'
import { PageServer } from './pageServer.ts'
import type { DesktopShell, EncryptionService, Rectangle, ShellOptions, ShellWindow, WindowOptions } from './shell.ts'

/**
 * Starts the desktop's side of the application. Answers nothing when another instance runs: that one has got the launch
 * arguments. What keeps a window from opening is told in one line for the person, here or when the window is opened.
 */
export async function startShell(options: ShellOptions): Promise<DesktopShell | undefined> {
  const { applicationName, headless, launchArguments, crashDumpsDir } = options
  const appDataDir = findAppDataDir(applicationName)
  makePrivateFolder(appDataDir)
  const instance = await becomeInstance(appDataDir, launchArguments)
  if (!instance) return undefined
  try {
    const program = findBrowser()
    if (!program)
      throw new Error('Chromium, Google Chrome or Microsoft Edge is needed to open a window. None was found.')
    if (!headless && !(await hasDisplay())) throw new Error('There is no display to open a window on.')
    const server = await PageServer.start()
    const browserOptions: BrowserOptions = {
      program,
      profile: profileFolder(program, appDataDir, applicationName),
      proxyPort: server.port,
      headless,
      debuggingPort: debuggingPortIn(launchArguments),
      windowClass: applicationName,
      crashDumpsDir,
    }
    return new Shell(options, appDataDir, instance, server, browserOptions)
  } catch (error) {
    instance.retire()
    instance.release()
    throw error
  }
}

class Shell implements DesktopShell {
  readonly appDataDir: string
  readonly version: string
  readonly packaged = isSea()
  // Resources stand beside the program.
  readonly resourcesDir = join(dirname(isSea() ? process.execPath : resolve(process.argv[1] ?? '')), 'resources')
  readonly encryption: EncryptionService
  readonly #options: ShellOptions
  readonly #instance: Instance
  readonly #server: PageServer
  readonly #browserOptions: BrowserOptions
  #browser: Promise<BrowserProcess> | undefined
  #window: AppWindow | undefined

  constructor(
    options: ShellOptions,
    appDataDir: string,
    instance: Instance,
    server: PageServer,
    browserOptions: BrowserOptions,
  ) {
    this.appDataDir = appDataDir
    this.version = options.version
    this.encryption = createEncryptionService({
      folder: appDataDir,
      // A folder of its own keeps its key with it, so that tests leave the person's keychain alone.
      systemHolder: process.env['LOOMDESK_APP_DATA_DIR'] ? undefined : systemKeyHolder(),
      log: options.log,
    })
    this.#options = options
    this.#instance = instance
    this.#server = server
    this.#browserOptions = browserOptions
    // The window comes up while the application gets ready. Whoever needs it learns of a failure.
    this.#runningBrowser().catch(() => {})
  }

  onSecondInstance(listener: (launchArguments: readonly string[]) => void): void {
    this.#instance.onLaunch(listener)
  }

  async displays(): Promise<readonly Rectangle[]> {
    const { devTools } = await this.#runningBrowser()
    try {
      const { screenInfos } = await devTools.send<{ screenInfos: ScreenInfo[] }>('Emulation.getScreenInfos')
      return screenInfos.map(({ left: x, top: y, width, height }) => ({ x, y, width, height }))
    } catch (error) {
      if (!(error instanceof Error && error.message.includes("wasn't found"))) throw error
      // An older browser does not tell. Then no place may count as lost.
      return [{ x: -100_000, y: -100_000, width: 200_000, height: 200_000 }]
    }
  }

  async openWindow(options: WindowOptions): Promise<ShellWindow> {
    if (this.#window && !this.#window.isDestroyed()) throw new Error('The window is already open.')
    const browser = await this.#runningBrowser()
    const address = this.#pageAddress
    const target = await browser.open(address)
    const { log } = this.#options
    const window = await AppWindow.open(options, { browser, server: this.#server, target, address, log, openExternal })
    this.#window = window
    window.on('closed', () => this.#server.withdraw())
    return window
  }

  openExternal(url: string): Promise<void> {
    return openExternal(url)
  }

  async dispose(): Promise<void> {
    this.#instance.retire()
    const browser = await this.#browser?.catch(() => undefined)
    await browser?.end()
    this.#window?.rememberPlace()
    this.#server.close()
    this.#instance.release()
  }

  get #pageAddress(): string {
    return this.#window?.address ?? pageUrl
  }

  #runningBrowser(): Promise<BrowserProcess> {
    return (this.#browser ??= this.#startBrowser())
  }

  /** The browser ends with its last window, and starts again with the next. */
  async #startBrowser(): Promise<BrowserProcess> {
    this.#window?.rememberPlace()
    const browser = await BrowserProcess.start(this.#browserOptions, this.#pageAddress)
    // Nobody hears of the end before this, so nobody can have started the next one by then.
    void browser.ended.then(() => (this.#browser = undefined))
    return browser
  }
}

interface ScreenInfo {
  left: number
  top: number
  width: number
  height: number
}

function findAppDataDir(applicationName: string): string {
  const { LOOMDESK_APP_DATA_DIR, APPDATA, XDG_CONFIG_HOME } = process.env
  if (LOOMDESK_APP_DATA_DIR) return resolve(LOOMDESK_APP_DATA_DIR)
  const folders: Partial<Record<NodeJS.Platform, string>> = {
    darwin: join(homedir(), 'Library', 'Application Support'),
    win32: APPDATA ?? join(homedir(), 'AppData', 'Roaming'),
  }
  return join(folders[process.platform] ?? (XDG_CONFIG_HOME || join(homedir(), '.config')), applicationName)
}

/** The browser's profile and the key of all secrets lie in it. */
function makePrivateFolder(path: string): void {
  mkdirSync(path, { recursive: true, mode: 0o700 })
  try {
    // It may have been there before.
    chmodSync(path, 0o700)
  } catch {
    // Some disks know no rights.
  }
}

/** A snap may not enter hidden folders of the person, such as the one for application data. */
function profileFolder(program: string, appDataDir: string, applicationName: string): string {
  if (program.startsWith('/snap/')) return join(homedir(), 'snap', 'chromium', 'common', applicationName)
  return join(appDataDir, 'browser')
}

/** Testers of desktop applications attach to this port. */
function debuggingPortIn(launchArguments: readonly string[]): string | undefined {
  return launchArguments.map((argument) => /^--remote-debugging-port=(\d+)$/.exec(argument)?.[1]).find(Boolean)
}
