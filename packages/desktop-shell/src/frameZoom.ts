// What a page offers that Node.js lacks.
interface FrameGlobals {
  top: { postMessage(message: ZoomWish, origin: string): void }
  self: unknown
  document: EventTarget
  WheelEvent: PageEvent
  KeyboardEvent: PageEvent
  addEventListener(type: 'message', listener: (event: { data: Partial<ZoomWish> | null }) => void): void
  addEventListener(
    type: 'wheel' | 'keydown',
    listener: (event: Event & ZoomWish['keys']) => void,
    options: object,
  ): void
}

type PageEvent = new (type: string, details: object) => Event

interface ZoomWish {
  zoomBy: 'wheel' | 'keydown'
  keys: { ctrlKey: boolean; metaKey: boolean; altKey: boolean; key?: string; keyCode?: number; deltaY?: number }
}

/**
 * A document in a frame keeps keys and wheel to itself, and what would change the size of the page has the browser change a
 * size of its own. The window's page gets it instead. This function runs as text in every frame, and may use nothing from
 * outside itself.
 */
function forwardZoom(): void {
  const frame = globalThis as unknown as FrameGlobals
  if (frame.top === frame.self) {
    frame.addEventListener('message', ({ data }) => {
      if (data?.zoomBy !== 'wheel' && data?.zoomBy !== 'keydown') return
      const PageEvent = data.zoomBy === 'wheel' ? frame.WheelEvent : frame.KeyboardEvent
      frame.document.dispatchEvent(new PageEvent(data.zoomBy, { ...data.keys, bubbles: true, cancelable: true }))
    })
    return
  }
  // Plus, minus and zero, on the main keys and on those for numbers.
  const keyCodes = [187, 107, 189, 109, 48, 96]
  for (const zoomBy of ['wheel', 'keydown'] as const) {
    const forward = (event: Event & ZoomWish['keys']) => {
      const { ctrlKey, metaKey, altKey, key, keyCode = 0, deltaY } = event
      const isMeant = zoomBy === 'wheel' ? ctrlKey : (ctrlKey || metaKey) && !altKey && keyCodes.includes(keyCode)
      if (!isMeant || event.defaultPrevented) return
      event.preventDefault()
      frame.top.postMessage({ zoomBy, keys: { ctrlKey, metaKey, altKey, key, keyCode, deltaY } }, '*')
    }
    frame.addEventListener(zoomBy, forward, { passive: false })
  }
}

/** It has a world of its own, so that it also runs where no script of the document may. */
export const frameZoomScript = { source: `(${forwardZoom.toString()})()`, worldName: 'shell', runImmediately: true }
