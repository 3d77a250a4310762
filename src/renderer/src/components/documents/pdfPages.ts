import * as pdf from 'pdfjs-dist'
// oxlint-disable-next-line import/default -- it is the address that the build gives the file
import workerAddress from 'pdfjs-dist/build/pdf.worker.min.mjs?url'
import { EventBus, PDFLinkService, PDFViewer } from 'pdfjs-dist/web/pdf_viewer.mjs'
import 'pdfjs-dist/web/pdf_viewer.css'

pdf.GlobalWorkerOptions.workerSrc = workerAddress

/** Characters, fonts and pictures that a file does not bring itself. `vite.config.ts` puts them there. */
const files = new URL(`/assets/pdf-${pdf.version}/`, location.origin).href

/** Draws the pages that are in sight, as wide as their place is. */
export class PdfPages {
  readonly #events = new EventBus()
  readonly #links = new PDFLinkService({ eventBus: this.#events, externalLinkTarget: 2 })
  readonly #viewer: PDFViewer
  readonly #resizes = new ResizeObserver(() => this.#fit())
  /** Open files, the newest last. The others are closed once its pages are there. */
  readonly #tasks: pdf.PDFDocumentLoadingTask[] = []

  /** The place scrolls, and has an element for the pages. */
  constructor(place: HTMLDivElement) {
    const parts = { container: place, eventBus: this.#events, linkService: this.#links }
    this.#viewer = new PDFViewer({ ...parts, annotationMode: pdf.AnnotationMode.ENABLE, removePageBorders: true })
    this.#links.setViewer(this.#viewer)
    this.#resizes.observe(place)
  }

  /** Ends when the pages are there, or another file is to be shown. A changed file stays at the same place. */
  async show(data: Uint8Array): Promise<void> {
    const task = pdf.getDocument({
      data,
      cMapUrl: `${files}cmaps/`,
      standardFontDataUrl: `${files}standard_fonts/`,
      wasmUrl: `${files}wasm/`,
      // The page's security policy does not allow WebAssembly.
      useWasm: false,
    })
    this.#tasks.push(task)
    const document = await task.promise.catch((error: unknown) => {
      if (this.#tasks.at(-1) === task) throw error
      return undefined
    })
    if (!document || this.#tasks.at(-1) !== task) return
    const { scrollTop } = this.#viewer.container
    const { promise: havePages, resolve } = Promise.withResolvers<void>()
    this.#events.on('pagesinit', resolve, { once: true })
    this.#viewer.setDocument(document)
    this.#links.setDocument(document)
    await havePages
    this.#fit()
    this.#viewer.container.scrollTop = scrollTop
    const earlier = this.#tasks.splice(0, this.#tasks.indexOf(task))
    await Promise.all(earlier.map((other) => other.destroy()))
  }

  dispose(): void {
    this.#resizes.disconnect()
    for (const task of this.#tasks.splice(0)) void task.destroy()
  }

  #fit(): void {
    if (this.#viewer.pagesCount > 0) this.#viewer.currentScaleValue = 'page-width'
  }
}
