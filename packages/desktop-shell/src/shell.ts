// What the application needs of a desktop: written for the application, so that another shell could take its place.

import type { Installation } from './installation.ts'

export interface Rectangle {
  x: number
  y: number
  width: number
  height: number
}

export interface LaunchOptions {
  /** Names the per-user folders and the single-instance socket. */
  applicationName: string
  /** What this launch was started with, without the program itself. */
  launchArguments: readonly string[]
  /** Runs the same window without a display, for tests. */
  headless: boolean
  /** Where the shell's programs leave a dump when they crash. None is sent anywhere. */
  crashDumpsDir: string
}

export interface ShellOptions {
  /** The version of an application that runs from its sources. A packaged one says its own. */
  version: string
  /** What the application consists of: its sources, or the folder of a packaged version. */
  folder: string
  log: ShellLog
  /** The key that protects secrets was damaged, and is kept there. What it protected has to be entered again. */
  onKeyLost?(keptPath: string): void
}

export interface ShellLog {
  warn(context: object, message: string): void
  error(context: object, message: string): void
}

/** One running application. */
export interface DesktopShell {
  /** The per-user application data folder; `LOOMDESK_APP_DATA_DIR` chooses another. */
  readonly appDataDir: string
  readonly version: string
  readonly packaged: boolean
  /** The installation of a packaged application. */
  readonly installation: Installation | undefined
  readonly resourcesDir: string
  readonly encryption: EncryptionService
  readonly clipboard: SystemClipboard
  readonly views: EmbeddedViews

  /**
   * Called with the launch arguments of every later launch, also of those that came before this call. One that the listener
   * rejects waits for the end of this application and then starts anew.
   */
  onSecondInstance(listener: (launchArguments: readonly string[]) => Promise<void>): void
  displays(): Promise<readonly Rectangle[]>
  /** Opens the application's one window; again after it was closed, and then at the address that its page had last. */
  openWindow(options: WindowOptions): Promise<ShellWindow>
  /** Asks in the middle of the screen while there is no window. See `ShellWindow.ask`. */
  ask(question: ShellQuestion): Promise<boolean>
  /** Whether there is still a screen to open a window on. The person may have logged out. */
  hasScreen(): Promise<boolean>
  /** Puts an icon where the desktop shows those of programs without a window. Rejects where none can ever be shown. */
  openTray(options: TrayOptions): Promise<Tray>
  readonly loginItem: LoginItem
  /** Puts a packaged application into the system's menu, from where it also gets the links of its scheme. */
  enterMenu(): Promise<void>
  /** Opens a web address in the default browser. Rejects anything but `http:` and `https:`, and when it cannot open. */
  openExternal(url: string): Promise<void>
  /** The application is about to end. Later launches wait for that and then start anew. */
  retire(): void
  /** Closes the windows and ends every process that the shell started. */
  dispose(): Promise<void>
}

export interface WindowOptions {
  title: string
  /** Without a position the system places the window. */
  bounds: { width: number; height: number; x?: number; y?: number }
  maximized: boolean
  /** How many window pixels a CSS pixel measures; 1 if not given. */
  zoom?: number
  icon?: string
  /**
   * The folder of the built page, or the address of a development server. What lies in the folder's `assets` gets another
   * name with other contents.
   */
  page: { folder: string } | { devServer: string }
  /** The script that runs before the page's own; see `BridgeScope`. */
  bridgeScript: string
  /** Answers a call of the page. Calls may come before `openWindow` has answered. */
  onRequest(channel: string, argument: unknown): Promise<unknown>
  /**
   * Asked for every address of the web or of a file but the page's own, wherever the wish comes from: a link, a script, a
   * frame, a dropped file. The shell acts on the answer and opens outside what belongs there. Other addresses lead nowhere.
   */
  decideNavigation(url: string): NavigationDecision
  /** Asked when the person closes the window, which stays open until the answer is yes. */
  confirmClose?(): Promise<boolean>
}

export type NavigationDecision =
  | { action: 'allow' }
  | { action: 'deny'; openExternal: true; url: string }
  | { action: 'deny'; openExternal: false }

/** The object `shell` that a bridge script finds in its scope, and that the page itself never sees. */
export interface BridgeScope {
  readonly platform: string
  /** The zoom that the window was opened with. */
  readonly zoom: number
  invoke(channel: string, argument?: unknown): Promise<unknown>
  /**
   * Calls before the page can. The page's first call with the same arguments gets this answer. It fails once an event
   * has come.
   */
  invokeAhead(channel: string, argument?: unknown): Promise<unknown>
  /** Answers a function that ends the subscription. The first listener also gets the events that came before it. */
  onEvent(listener: (event: unknown) => void): () => void
  /** Listens for pictures. Answers a function that ends the subscription. */
  onPicture(listener: (picture: ArrayBuffer) => void): () => void
  /** Defines one frozen global object for the page. */
  expose(name: string, value: object): void
}

export interface ShellWindow {
  readonly page: ShellPage
  isDestroyed(): boolean
  /** Whether it has closed because the program that shows it has died. */
  hasCrashed(): boolean
  isMaximized(): boolean
  bounds(): Rectangle
  /** The bounds that the window returns to when it is un-maximised. */
  normalBounds(): Rectangle
  show(): void
  focus(): void
  restore(): void
  minimize(): void
  maximize(): void
  /** Closes the window without asking. */
  close(): void
  /** Changes the size of the whole page. */
  setZoom(factor: number): void
  /** Sends one event to the page; events arrive in order. */
  send(event: unknown): void
  /** Sends a picture, in the form of a PNG or JPEG file. The bridge script gets it with `onPicture`. */
  sendPicture(picture: Uint8Array): void
  /** Has the person choose where a file is saved. Answers its path, or nothing when they cancel. */
  saveFile(file: SavedFile): Promise<string | undefined>
  /** Asks in a small window of its own, which works while the page is dead. */
  ask(question: ShellQuestion): Promise<boolean>
  /** "closed" comes once, "unresponsive" again and again while the page hangs. Answers a function that ends the subscription. */
  on(event: 'closed' | 'unresponsive' | 'bounds-changed', listener: () => void): () => void
}

export interface SavedFile {
  /** What the system's dialog offers. */
  name: string
  content: Uint8Array
}

export interface ShellQuestion {
  title: string
  message: string
  accept: string
  /** The label of the refusal. Without one, the question is only a message. */
  refuse?: string
  /** The answer that Enter gives. Accepting, if there is none. */
  preselected?: 'accept' | 'refuse'
}

export interface TrayOptions {
  /** The application's name. */
  title: string
  /** The path of a PNG file. */
  icon: string
  menu: readonly TrayItem[]
  /** The person has pressed the icon itself. */
  onClick(): void
  /** The icon has been out of sight for a while, and nothing says that it comes back. */
  onLost(): void
}

export type TrayItem =
  | 'separator'
  | {
      label: string
      /** Without it, the item is there and cannot be chosen. */
      onClick?: (() => void) | undefined
    }

export interface Tray {
  /** Whether the person can see it at this moment. */
  isVisible(): Promise<boolean>
  setMenu(menu: readonly TrayItem[]): void
  /** Shows a notification of the desktop's. Rejects where there are none. */
  notify(notification: ShellNotification): Promise<void>
  close(): void
}

export interface ShellNotification {
  title: string
  body: string
  /** The person has pressed it. Not every desktop tells. */
  onClick?(): void
}

/** Starts the application when the person logs in. */
export interface LoginItem {
  /** What the system says: people switch it off there, too. */
  isOn(): Promise<boolean>
  /** Takes the program to start with its arguments, or nothing to start none. */
  set(command: readonly string[] | undefined): Promise<void>
}

export interface PageGone {
  reason: 'clean-exit' | 'crashed' | 'killed'
  exitCode: number
}

export interface ShellPage {
  isDestroyed(): boolean
  reload(): Promise<void>
  forceCrash(): void
  on(event: 'render-process-gone', listener: (details: PageGone) => void): () => void
}

/** Encrypts with one key per person. Synchronous, so that stores can use it inside their file locks. */
export interface EncryptionService {
  isAvailable(): boolean
  encrypt(text: string): Buffer
  decrypt(data: Buffer): string
}

/** Holds text only. */
export interface SystemClipboard {
  read(): Promise<string>
  write(text: string): Promise<void>
}

/**
 * Web pages without a window, steered over the DevTools protocol. What they store stays in their partition, which outlives the
 * application.
 */
export interface EmbeddedViews {
  /** Where the partitions lie. Whoever reads there can sign in as the person. */
  readonly folder: string
  /** Opens a blank page. */
  open(partition: string): Promise<EmbeddedView>
  /** Closes the pages of a partition and removes all that they have stored. */
  clear(partition: string): Promise<void>
  /** The partitions that have stored anything. */
  list(): string[]
  /**
   * From now on, whatever the pages, frames and workers of a partition request is sent only where `mayLeave` says so, until its
   * last page closes. WebSockets are no requests.
   */
  watchRequests(partition: string, mayLeave: (request: EmbeddedRequest) => boolean): Promise<void>
  /** Tells how files come. Answers a function that ends the subscription. */
  onDownload(listener: (download: EmbeddedDownload) => void): () => void
  /** The complete downloads that are still there, also those of earlier runs. */
  listDownloads(partition: string): EmbeddedDownload[]
  /** Ends one that is on its way, or removes the file. */
  dropDownload(download: Pick<EmbeddedDownload, 'partition' | 'id'>): Promise<void>
}

/** A page with a DevTools session. It stands still until it gets `Runtime.runIfWaitingForDebugger`. */
export interface EmbeddedView {
  /** Also names the page's main frame. */
  readonly targetId: string
  readonly sessionId: string
  /** Fails with the reason when the page has gone. A frame may have a session of its own. */
  send<Result = unknown>(method: string, parameters?: object, sessionId?: string): Promise<Result>
  close(): void
  /** Events of the page and its frames. Answers a function that ends the subscription, as the others do. */
  on(name: 'event', listener: (event: EmbeddedViewEvent) => void): () => void
  /** The page has opened another one, which closes at once unless somebody listens. */
  on(name: 'opened', listener: (view: EmbeddedView) => void): () => void
  /** Called once, with the reason, and whether neither the page nor the application has closed it. */
  on(name: 'closed', listener: (reason: string, hasCrashed: boolean) => void): () => void
}

export interface EmbeddedViewEvent {
  method: string
  params: Record<string, unknown>
  sessionId?: string
}

export interface EmbeddedRequest {
  url: string
  headers: Readonly<Record<string, string>>
  /** Missing for a stream, which nobody can read before it is sent. */
  body?: Buffer
}

/** A file that a page brings. It lies where only the person can reach it, and goes with its partition. */
export interface EmbeddedDownload {
  partition: string
  id: string
  /** The name that the page has for it. */
  name: string
  path: string
  state: 'coming' | 'here' | 'broken'
  /** How much of it has come, where the server says how large it is. */
  percent?: number
}
