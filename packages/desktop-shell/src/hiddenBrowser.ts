import { randomUUID } from 'node:crypto'

// What a page offers that Node.js lacks.
interface DocumentGlobals {
  top: { postMessage(message: Forwarded, origin: string): void }
  self: unknown
  navigator: { platform: string }
  document: EventTarget
  WheelEvent: PageEvent
  KeyboardEvent: PageEvent
  getSelection(): { isCollapsed: boolean; containsNode(node: unknown, partly: boolean): boolean } | null
  addEventListener(type: 'message', listener: (event: { data: Partial<Forwarded> | null }) => void): void
  addEventListener(type: string, listener: (event: Event & Details) => void, options?: object): void
}

type PageEvent = new (type: string, details: object) => Event

interface Details {
  ctrlKey: boolean
  metaKey: boolean
  altKey: boolean
  shiftKey: boolean
  key?: string
  keyCode?: number
  deltaY?: number
}

interface Forwarded {
  /** Known to this script alone: no script of a document can press keys of the application. */
  token: string
  forwarded: 'wheel' | 'keydown'
  details: Details
}

/**
 * Keeps the browser's own ways with web pages out of the window: its menu, and the keys with which it finds, prints, saves,
 * closes and loads a page again. Documents in frames leave the application's keys, and the wheel that changes the size of the
 * interface, to the window's page. This function runs as text in every document, and may use nothing from outside itself.
 */
function hideBrowser(token: string): void {
  const view = globalThis as unknown as DocumentGlobals

  // Where there is no text to copy or to change, the menu is about web pages: printing, a code for phones.
  view.addEventListener('contextmenu', (event) => {
    const place = event.target as unknown as { closest(selector: string): unknown }
    const selection = view.getSelection()
    const isSelected = selection?.isCollapsed === false && selection.containsNode(place, true)
    if (!isSelected && !place.closest(':read-write, [readonly]')) event.preventDefault()
  })

  // By their place in the browser, which is the same in every script: F, G, P, R, S, W, F4 and F5.
  const commandKeys = [70, 71, 80, 82, 83, 87, 115, 116]
  // F3, F5 and F7, which asks whether the page shall have a text cursor.
  const functionKeys = [114, 116, 118]
  const isMac = view.navigator.platform.startsWith('Mac')
  view.addEventListener('keydown', (event) => {
    const { ctrlKey, metaKey, shiftKey, keyCode = 0 } = event
    const isCommand = (isMac ? metaKey : ctrlKey) && commandKeys.includes(keyCode)
    // With Shift, Escape opens the browser's list of processes.
    if (isCommand || functionKeys.includes(keyCode) || (shiftKey && keyCode === 27)) event.preventDefault()
  })

  if (view.top === view.self) {
    view.addEventListener('message', ({ data }) => {
      if (data?.token !== token || (data.forwarded !== 'wheel' && data.forwarded !== 'keydown')) return
      const PageEvent = data.forwarded === 'wheel' ? view.WheelEvent : view.KeyboardEvent
      view.document.dispatchEvent(new PageEvent(data.forwarded, { ...data.details, bubbles: true, cancelable: true }))
    })
    return
  }
  const forward = (event: Event & Details) => {
    const { ctrlKey, metaKey, altKey, shiftKey, key, keyCode, deltaY } = event
    event.preventDefault()
    const details = { ctrlKey, metaKey, altKey, shiftKey, key, keyCode, deltaY }
    view.top.postMessage({ token, forwarded: event.type as Forwarded['forwarded'], details }, '*')
  }
  const turn = (event: Event & Details) => {
    if (event.ctrlKey) forward(event)
  }
  view.addEventListener('wheel', turn, { passive: false })
  // To mark, copy and scroll is the document's own: A, C, and all keys before the digits.
  const documentKeys = [65, 67]
  view.addEventListener('keydown', (event) => {
    const { ctrlKey, metaKey, altKey, keyCode = 0 } = event
    const isCommand = (ctrlKey || metaKey) && !altKey
    if (isCommand && keyCode >= 48 && !documentKeys.includes(keyCode)) forward(event)
  })
}

/** Runs in an isolated world, so that it also works where no script of the document may run. */
export const hiddenBrowserScript = {
  source: `(${hideBrowser.toString()})('${randomUUID()}')`,
  worldName: 'shell',
  runImmediately: true,
}
