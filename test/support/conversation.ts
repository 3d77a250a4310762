import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { findBrowser } from '@loomdesk/desktop-shell/browser'
import type { ProviderMessage } from '@loomdesk/engine-shared'
import { chromium, type Browser, type Page } from 'playwright-core'
import { build, preview, type PreviewServer } from 'vite'
import type { ConversationPage } from '../../src/renderer/src/gallery/conversationPage.ts'

declare global {
  /** On the page. */
  var conversationPage: ConversationPage
}

const root = join(import.meta.dirname, '../..')
const configFile = join(root, 'vite.config.ts')

/** Shows a conversation that fills the window in a real browser, built as it is shipped. */
export class ConversationBrowser {
  readonly #browser: Browser
  readonly #server: PreviewServer
  readonly #folder: string

  private constructor(browser: Browser, server: PreviewServer, folder: string) {
    this.#browser = browser
    this.#server = server
    this.#folder = folder
  }

  static async start(): Promise<ConversationBrowser> {
    const folder = mkdtempSync(join(tmpdir(), 'conversation-'))
    const input = join(root, 'src/renderer/conversation.html')
    await build({ configFile, logLevel: 'error', build: { outDir: folder, rolldownOptions: { input } } })
    const server = await preview({
      configFile,
      build: { outDir: folder },
      preview: { port: 0, host: '127.0.0.1', open: false },
    })
    return new ConversationBrowser(await chromium.launch({ executablePath: findBrowser() }), server, folder)
  }

  /** Answers a page that shows the messages. */
  async open(messages: ProviderMessage[], isRunning = false): Promise<Page> {
    const page = await this.#browser.newPage({ viewport: { width: 1280, height: 820 } })
    await page.goto(new URL('conversation.html', this.#server.resolvedUrls?.local[0]).href)
    await page.evaluate(([stored, runs]) => conversationPage.open(stored, runs), [messages, isRunning] as const)
    return page
  }

  async close(): Promise<void> {
    await this.#browser.close()
    await this.#server.close()
    rmSync(this.#folder, { recursive: true, force: true })
  }
}
