/*
 * Shows conversations in a real browser: `start` builds the page and launches the browser once,
 * and each `open` then loads that page in a fresh context and hands it the messages.
 */
import type { ProviderMessage } from '@loomdesk/engine-shared'
import type { Page } from 'playwright-core'
import type { ConversationPage } from '../../src/renderer/src/gallery/conversationPage.ts'
import { BuiltPage } from './builtPage.ts'

declare global {
  /** On the page. */
  var conversationPage: ConversationPage
}

/** A conversation that fills the window, in a real browser. */
export class ConversationBrowser {
  readonly #built: BuiltPage

  private constructor(built: BuiltPage) {
    this.#built = built
  }

  static async start(): Promise<ConversationBrowser> {
    return new ConversationBrowser(await BuiltPage.start('conversation.html'))
  }

  /** Answers a page that shows the messages. */
  async open(messages: ProviderMessage[], isRunning = false): Promise<Page> {
    const context = await this.#built.openDevice('desktop')
    const page = await context.newPage()
    await page.goto(this.#built.address)
    // The function runs on the page and cannot see this method's variables, so both values travel
    // as one serialized argument.
    await page.evaluate(([stored, runs]) => conversationPage.open(stored, runs), [messages, isRunning] as const)
    return page
  }

  /**
   * The browser and the built files stay, so `open` works again afterwards; after `close` it does
   * not.
   */
  closePages(): Promise<void> {
    return this.#built.closeDevices()
  }

  close(): Promise<void> {
    return this.#built.close()
  }
}
