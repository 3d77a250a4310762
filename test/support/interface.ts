/*
 * Runs the built interface in a browser page and ties it to this process. Calls travel from the
 * page's `loomDesk.invoke` through the exposed `askMain` to `loomDesk.invoke` here, while events
 * go the other way, when `playEvent` is called on the page. `open` makes a new device context for
 * each page, and `closePages` ends those contexts without stopping what `start` began.
 */
import type { EventEnvelope } from '@loomdesk/ipc'
import type { Page } from 'playwright-core'
import type { LoomDesk } from '../../src/preload/loomDesk.ts'
import './bridge.ts'
import { BuiltPage } from './builtPage.ts'

/** In this process: what `bridge` answers. */
declare const loomDesk: LoomDesk
/** On the page: the way to it. */
declare const askMain: LoomDesk['invoke']

/** The whole interface in a real browser. Its main process is `bridge`, which stays in this process. */
export class InterfaceBrowser {
  readonly #built: BuiltPage

  private constructor(built: BuiltPage) {
    this.#built = built
  }

  static async start(): Promise<InterfaceBrowser> {
    return new InterfaceBrowser(await BuiltPage.start('index.html'))
  }

  get files(): BuiltPage['files'] {
    return this.#built.files
  }

  /** `prepare` runs on the page before anything else. */
  async open(
    device: 'desktop' | 'phone',
    { storage = {}, prepare }: { storage?: Record<string, string>; prepare?: () => void } = {},
  ): Promise<Page> {
    const context = await this.#built.openDevice(device)
    const page = await context.newPage()
    await page.exposeFunction('askMain', (channel: string, argument: unknown) => loomDesk.invoke(channel, argument))
    await page.addInitScript((stored) => {
      // Init scripts run again on each navigation, so `??=` keeps a value that the page has
      // changed since and fills in only missing keys.
      for (const [key, value] of Object.entries(stored)) localStorage[key] ??= value
      const listeners = new Set<(event: EventEnvelope) => void>()
      const loomDesk: LoomDesk = {
        invoke: askMain,
        onEvent(listener) {
          listeners.add(listener)
          return () => void listeners.delete(listener)
        },
        onPicture: () => () => {},
        platform: 'linux',
        getDroppedFilePath: async () => undefined,
        keepStored: () => {},
        protocolVersion: 3,
        uiZoom: 1,
      }
      const playEvent = (event: EventEnvelope) => {
        for (const listener of listeners) listener(event)
      }
      Object.assign(globalThis, { loomDesk, playEvent })
    }, storage)
    if (prepare) await page.addInitScript(prepare)
    // Init scripts only act on navigations that follow them, so the page is loaded last.
    await page.goto(this.#built.address)
    return page
  }

  closePages(): Promise<void> {
    return this.#built.closeDevices()
  }

  close(): Promise<void> {
    return this.#built.close()
  }
}
