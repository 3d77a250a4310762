import { chmodSync, mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { pageUrl } from './address.ts'
import { findBrowser } from './browser.ts'
import { BrowserProcess, type BrowserOptions } from './browserProcess.ts'
import { hasDisplay } from './display.ts'
import { becomeInstance, hasInstance, type Instance } from './instance.ts'
import { PageServer } from './pageServer.ts'
import type { LaunchOptions } from './shell.ts'

/** An application that has its browser on the way. `startShell` makes its desktop from it. */
export interface Launch {
  readonly options: LaunchOptions
  readonly appDataDir: string
  readonly instance: Instance
  readonly server: PageServer
  readonly browserOptions: BrowserOptions
  /** The browser, with a window that waits for its page. */
  readonly browser: Promise<BrowserProcess>
}

/**
 * Starts the browser, which takes longer than all else in the start of an application: whoever calls this first, and loads
 * the rest meanwhile, has the window soonest. So this module imports little.
 *
 * Answers nothing when another instance runs: that one has got the launch arguments. What keeps a window from opening is
 * told in one line for the person, here or when the window is opened.
 */
export async function launchShell(options: LaunchOptions): Promise<Launch | undefined> {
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
    const browser = BrowserProcess.start(browserOptions, pageUrl)
    // Callers that await the browser get its failure.
    browser.catch(() => {})
    return { options, appDataDir, instance, server, browserOptions, browser }
  } catch (error) {
    instance.retire()
    instance.release()
    throw error
  }
}

/** Whether an instance runs. The next launch is its. */
export function isRunning(applicationName: string): boolean {
  return hasInstance(findAppDataDir(applicationName))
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
    // An existing folder keeps its mode otherwise.
    chmodSync(path, 0o700)
  } catch {
    // Some file systems have no permissions.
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
