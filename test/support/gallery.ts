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

  /** Opens the gallery on a desktop with a mouse, or on a phone. */
  async open(device: 'desktop' | 'phone', appearance: { theme: string; colorVision?: string }) {
    const context = await this.#built.openDevice(device)
    await context.addInitScript(
      (value) => localStorage.setItem('loomdesk.appearance', value),
      JSON.stringify(appearance),
    )
    const page = await context.newPage()
    await page.goto(this.#built.address)
    await page.getByRole('heading', { name: 'Buttons' }).waitFor()
    return page
  }

  close(): Promise<void> {
    return this.#built.close()
  }
}
