import { EventEmitter } from 'node:events'
import type { EmbeddedView, EmbeddedViews } from '@loomdesk/desktop-shell'

const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='

/** A page without a browser. Tests say what becomes of each load, and play what the page does. */
export class StandInView implements EmbeddedView {
  static #count = 0
  readonly targetId = `page ${++StandInView.#count}`
  readonly sessionId = this.targetId
  /** What the next loads fail with, such as "net::ERR_CONNECTION_REFUSED". */
  failures: string[] = []
  /** What it shows. */
  url: string | undefined
  /** What its button says. */
  label = ''
  /** What a function answers that is called with a node. */
  callFunction: () => unknown = () => undefined
  /** The document of the next load, which is ready when the test says so. */
  loaderId: string | undefined
  isClosed = false
  readonly sent: { method: string; parameters: object }[] = []
  readonly #events = new EventEmitter()

  async send<Result>(method: string, parameters: object = {}): Promise<Result> {
    this.sent.push({ method, parameters })
    return this.#answer(method) as Result
  }

  play(method: string, params: Record<string, unknown>): void {
    this.#events.emit('event', { method, params, sessionId: this.sessionId })
  }

  open(): StandInView {
    const view = new StandInView()
    this.#events.emit('opened', view)
    return view
  }

  close(): void {
    this.isClosed = true
    this.#events.emit('closed', 'The page is closed.', false)
  }

  crash(): void {
    this.#events.emit('closed', 'The page has crashed.', true)
  }

  on(name: string, listener: (...details: never[]) => void): () => void {
    const untyped = listener as (...details: unknown[]) => void
    this.#events.on(name, untyped)
    return () => void this.#events.off(name, untyped)
  }

  /** The parameters of each command of that name. */
  list(method: string): object[] {
    return this.sent.flatMap((command) => (command.method === method ? command.parameters : []))
  }

  #answer(method: string): object {
    switch (method) {
      case 'Page.navigate':
        return { errorText: this.failures.shift(), loaderId: this.loaderId }
      case 'Page.getNavigationHistory':
        return { currentIndex: 0, entries: this.url === undefined ? [] : [{ url: this.url, title: '' }] }
      case 'Page.getFrameTree':
        return { frameTree: { frame: { id: this.targetId } } }
      case 'Accessibility.getFullAXTree':
        return { nodes: [{ nodeId: '1', role: { value: 'button' }, name: { value: this.label }, backendDOMNodeId: 7 }] }
      case 'Page.captureScreenshot':
        return { data: PICTURE }
      case 'DOM.resolveNode':
        return { object: { objectId: 'node' } }
      case 'Runtime.callFunctionOn':
        return { result: { value: this.callFunction() } }
      default:
        return {}
    }
  }
}

/** A browser that shows one page, whatever is opened. */
export function standInViews(view: StandInView): EmbeddedViews {
  return {
    folder: '/browser',
    open: async () => view,
    clear: async () => {},
    list: () => [],
    watchRequests: async () => {},
    onDownload: () => () => {},
    listDownloads: () => [],
    dropDownload: async () => {},
  }
}
