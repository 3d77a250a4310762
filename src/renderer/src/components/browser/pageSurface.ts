import type { ChannelInput } from '@loomdesk/ipc'
import type { PageField, PageKeyInput, PageMouseInput, PageReaction, PageSize } from '@loomdesk/ipc/areas/browser'
import { i18n } from '../../i18n/index.ts'
import { invoke, isMac, onPicture } from '../../ipc/index.ts'
import { tellFailure } from '../../store/index.ts'
import { pasteIntoPage } from './pasteIntoPage.ts'

interface SurfaceNeeds {
  sessionId: string
  /** What the page has room in. */
  place: HTMLElement
  canvas: HTMLCanvasElement
  /** Takes the keys, as only a field lets people compose characters and paste. */
  keys: HTMLTextAreaElement
  /** How many window pixels a CSS pixel measures. */
  zoom: number
  /** The page's own size, unless it follows its place. */
  fixedSize: PageSize | undefined
  /** The person has opened a field, whose bounds are those in the place. */
  onField(field: PageField): void
}

/** What a Mac does with keys, besides what the page does. */
const macCommands: Readonly<Record<string, string>> = {
  a: 'selectAll',
  c: 'copy',
  x: 'cut',
  z: 'undo',
  Z: 'redo',
  ArrowLeft: 'moveToBeginningOfLine',
  ArrowRight: 'moveToEndOfLine',
  ArrowUp: 'moveToBeginningOfDocument',
  ArrowDown: 'moveToEndOfDocument',
  Backspace: 'deleteToBeginningOfLine',
}

const buttons = ['left', 'middle', 'right', 'back', 'forward'] as const
/** By the sum of those that are held. */
const heldButtons = [undefined, 'left', 'right', undefined, 'middle'] as const

/** The one that shows the page now. Another may still be closing, as the panel does where it lies over the conversation. */
let shownOn: HTMLCanvasElement | undefined

/**
 * Shows the page in view as if it stood in the window: draws its pictures, and hands it what the person does there. Answers a
 * function that ends it.
 */
export function showPage({ sessionId, place, canvas, keys, zoom, fixedSize, onField }: SurfaceNeeds): () => void {
  const ending = new AbortController()
  const context = canvas.getContext('2d')!
  let size = fixedSize ?? { width: 0, height: 0 }

  const tell = <Channel extends 'browser:mouse' | 'browser:key'>(
    channel: Channel,
    input: ChannelInput<Channel>['input'],
  ): Promise<PageReaction> =>
    // The page may have closed, which the tabs tell.
    invoke(channel, { sessionId, input } as ChannelInput<Channel>).then(
      (reaction) => {
        if (reaction.field) onField(locateField(reaction.field))
        return reaction
      },
      () => ({}),
    )

  const locateField = (field: PageField): PageField => {
    const { x, y, width, height } = field.bounds
    const scale = canvas.clientWidth / size.width
    const bounds = {
      x: canvas.offsetLeft + x * scale,
      y: canvas.offsetTop + y * scale,
      width: width * scale,
      height: height * scale,
    }
    return { ...field, bounds }
  }

  shownOn = canvas
  void invoke('browser:attach', { sessionId })
  const resizing = new ResizeObserver(() => {
    const { x, y, width, height } = place.getBoundingClientRect()
    // Hidden for a moment, for example while a tab of the panel changes.
    if (width < 1 || height < 1) return
    const bounds = { x: x * zoom, y: y * zoom, width: width * zoom, height: height * zoom }
    if (!fixedSize) size = bounds
    void invoke('browser:setBounds', { sessionId, ...bounds })
  })
  resizing.observe(place)
  const askForNext = () => {
    if (!ending.signal.aborted) void invoke('browser:drawn', { sessionId })
  }
  const draw = (picture: ImageBitmap) => {
    if (canvas.width !== picture.width) canvas.width = picture.width
    if (canvas.height !== picture.height) canvas.height = picture.height
    context.drawImage(picture, 0, 0)
    picture.close()
  }
  const show = async (data: ArrayBuffer, last: Promise<void> | undefined) => {
    // Two are read at a time, and the second may be ready first.
    const [picture] = await Promise.allSettled([createImageBitmap(new Blob([data])), last])
    if (picture.status === 'fulfilled') draw(picture.value)
    // Only now another one may come: a slow window gets fewer pictures, never old ones, and one that nobody sees none.
    if (document.hidden)
      document.addEventListener('visibilitychange', askForNext, { once: true, signal: ending.signal })
    else askForNext()
  }
  let last: Promise<void> | undefined
  const stopPictures = onPicture((data) => {
    last = show(data, last)
  })

  const readMouse = (type: PageMouseInput['type'], event: MouseEvent): PageMouseInput => {
    const box = canvas.getBoundingClientRect()
    const isPress = type === 'mousePressed' || type === 'mouseReleased'
    return {
      type,
      x: ((event.clientX - box.x) * size.width) / box.width,
      y: ((event.clientY - box.y) * size.height) / box.height,
      modifiers: readModifiers(event),
      // A move names the button that is held, without which it marks no text.
      button: isPress ? (buttons[event.button] ?? 'none') : (heldButtons[event.buttons] ?? 'none'),
      buttons: event.buttons,
      clickCount: isPress ? event.detail : 0,
    }
  }

  /** One move at a time: the pointer is where it is last. */
  let nextMove: MouseEvent | undefined
  let isMoving = false
  const move = async (event: MouseEvent) => {
    nextMove = event
    if (isMoving) return
    isMoving = true
    while (nextMove) {
      const input = readMouse('mouseMoved', nextMove)
      nextMove = undefined
      const { cursor } = await tell('browser:mouse', input)
      if (cursor !== undefined) canvas.style.cursor = cursor
    }
    isMoving = false
  }

  const listen = <Name extends keyof HTMLElementEventMap>(
    element: HTMLElement,
    name: Name,
    listener: (event: HTMLElementEventMap[Name]) => void,
  ) => element.addEventListener(name, listener, { signal: ending.signal, passive: false })

  const scroll = (event: MouseEvent, deltaX: number, deltaY: number) =>
    void tell('browser:mouse', { ...readMouse('mouseWheel', event), deltaX, deltaY })
  /** Where the finger was last that moves the page. */
  let finger: PointerEvent | undefined
  listen(canvas, 'pointerdown', (event) => {
    canvas.setPointerCapture(event.pointerId)
    if (event.pointerType === 'touch') finger = event
  })
  listen(canvas, 'pointermove', (event) => {
    if (event.pointerId !== finger?.pointerId) return
    scroll(event, finger.clientX - event.clientX, finger.clientY - event.clientY)
    finger = event
  })
  listen(canvas, 'pointerup', () => (finger = undefined))
  listen(canvas, 'mousedown', (event) => {
    event.preventDefault()
    keys.focus({ preventScroll: true })
    void tell('browser:mouse', readMouse('mousePressed', event))
  })
  listen(canvas, 'mouseup', (event) => void tell('browser:mouse', readMouse('mouseReleased', event)))
  listen(canvas, 'mousemove', (event) => void move(event))
  listen(canvas, 'contextmenu', (event) => event.preventDefault())
  listen(canvas, 'wheel', (event) => {
    event.preventDefault()
    // Some mice count lines.
    const unit = event.deltaMode === WheelEvent.DOM_DELTA_LINE ? 40 : 1
    scroll(event, event.deltaX * unit, event.deltaY * unit)
  })

  const insert = (text: string) => {
    if (text) void invoke('browser:insertText', { sessionId, text })
    keys.value = ''
  }
  listen(keys, 'keydown', (event) => {
    const isCommand = event.ctrlKey || event.metaKey
    // These come as text.
    if (event.defaultPrevented || event.isComposing || event.key === 'Process' || event.key === 'Dead') return
    if (isCommand && event.key.toLowerCase() === 'v') return
    event.preventDefault()
    if (isCommand && /^[cx]$/i.test(event.key)) void copySelection(sessionId)
    void tell('browser:key', readKey(event))
  })
  listen(keys, 'keyup', (event) => void tell('browser:key', readKey(event)))
  listen(keys, 'paste', (event) => {
    event.preventDefault()
    if (event.clipboardData) {
      void tellFailure(pasteIntoPage(sessionId, event.clipboardData), i18n.t('browser.failed'))
    }
  })
  listen(keys, 'compositionend', (event) => insert(event.data))
  listen(keys, 'input', (event) => {
    if (!event.isComposing) insert(keys.value)
  })

  return () => {
    ending.abort()
    resizing.disconnect()
    stopPictures()
    // A choice left open would keep the next one from starting.
    invoke('browser:cancelPickElement', { sessionId }).catch(() => {})
    if (shownOn === canvas) void invoke('browser:detach', { sessionId })
  }
}

function readKey(event: KeyboardEvent): PageKeyInput {
  const { type, key, code, keyCode, location, repeat } = event
  const isCommand = event.ctrlKey || event.metaKey
  const typed = key === 'Enter' ? '\r' : key
  const text = type === 'keydown' && !isCommand && typed.length === 1 ? typed : undefined
  const command = isMac && event.metaKey ? macCommands[key] : undefined
  return {
    type: type === 'keyup' ? 'keyUp' : text === undefined ? 'rawKeyDown' : 'keyDown',
    key,
    code,
    windowsVirtualKeyCode: keyCode,
    // On a Mac, Alt writes other characters, and is no command.
    modifiers: isMac && text !== undefined ? readModifiers(event) & ~1 : readModifiers(event),
    location,
    autoRepeat: repeat,
    text,
    commands: type === 'keydown' && command !== undefined ? [command] : undefined,
  }
}

function readModifiers({ altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent | MouseEvent): number {
  return Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey)
}

/** The page's own copy, with the formatting, follows where its site lets anybody read it. */
async function copySelection(sessionId: string): Promise<void> {
  const { text } = await invoke('browser:readSelection', { sessionId })
  if (text) await navigator.clipboard.writeText(text)
}
