import { BuiltPage } from './builtPage.ts'

/** The component gallery in a real browser. */
export class GalleryBrowser {
  readonly #built: BuiltPage

  private constructor(built: BuiltPage) {
    this.#built = built
  }

  static async start(): Promise<GalleryBrowser> {
    return new GalleryBrowser(await BuiltPage.start('gallery.html'))
  }

  /** Opens the gallery on a desktop with a mouse, or on a phone: some components by their titles, or all. */
  async open(device: 'desktop' | 'phone', ...titles: string[]) {
    const context = await this.#built.openDevice(device)
    const page = await context.newPage()
    // The running clocks of some examples would draw the page with all components again each second, for minutes.
    if (titles.length === 0) await page.addInitScript(() => void Object.assign(globalThis, { setInterval: () => 0 }))
    await page.goto(`${this.#built.address}?only=${titles.join(',')}`)
    await page.getByRole('heading', { level: 2 }).first().waitFor()
    return page
  }

  close(): Promise<void> {
    return this.#built.close()
  }
}
