import { PagePrinter } from '@loomdesk/desktop-shell/printer'

/** The sizes of a picture, in CSS pixels. */
export const HTML_CAPTURE_LIMITS = { minWidth: 320, maxWidth: 2400, minHeight: 320, maxHeight: 6000 }

/** Makes files of pages that stand on their own. */
export class HtmlRenderer {
  readonly #printer: PagePrinter

  constructor(options: ConstructorParameters<typeof PagePrinter>[0]) {
    this.#printer = new PagePrinter(options)
  }

  renderHtmlToPdf(html: string): Promise<Uint8Array> {
    return this.#printer.print(html)
  }

  /** Answers a PNG picture of the top of the page. */
  async captureHtml(html: string, size: { width: number; height: number }): Promise<Uint8Array> {
    const [width, height] = [Math.round(size.width), Math.round(size.height)]
    const { minWidth, maxWidth, minHeight, maxHeight } = HTML_CAPTURE_LIMITS
    if (width >= minWidth && width <= maxWidth && height >= minHeight && height <= maxHeight) {
      return this.#printer.capture(html, { width, height })
    }
    const limits = `${minWidth}-${maxWidth} x ${minHeight}-${maxHeight}`
    throw new Error(`Capture size ${width}x${height} is outside ${limits}.`)
  }

  dispose(): Promise<void> {
    return this.#printer.dispose()
  }
}
