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
/** The button that a move names, by the sum of the buttons that are held. */
const heldButtons = [undefined, 'left', 'right', undefined, 'middle'] as const

/** The canvas that shows the page now. Another one may still be closing, as the panel does where it lies over the conversation. */
let shownOn: HTMLCanvasElement | undefined

/** What the steps of `showPage` share. Each ends with the signal. */
interface Surface extends SurfaceNeeds {
  /** The size for which the page draws itself. */
  size: PageSize
  signal: AbortSignal
}

/**
 * Shows the page in view as if it stood in the window: draws its pictures, and hands it what the person does there. Answers a
 * function that ends it.
 */
export function showPage(needs: SurfaceNeeds): () => void {
  const { sessionId, canvas, fixedSize } = needs
  const ending = new AbortController()
  const surface: Surface = { ...needs, size: fixedSize ?? { width: 0, height: 0 }, signal: ending.signal }
  shownOn = canvas
  unlessClosed(invoke('browser:attach', { sessionId }))
  followPlace(surface)
  drawPictures(surface)
  handOverPointer(surface)
  handOverKeys(surface)
  return () => {
    ending.abort()
    // A choice left open would keep the next one from starting.
    unlessClosed(invoke('browser:cancelPickElement', { sessionId }))
    if (shownOn === canvas) unlessClosed(invoke('browser:detach', { sessionId }))
  }
}

/** Requests of a page that has closed meanwhile fail. The tabs tell of that. */
function unlessClosed(request: Promise<unknown>): void {
  request.catch(() => {})
}

/** Tells the main process where the page stands in the window, and how much room it has. */
function followPlace(surface: Surface): void {
  const { sessionId, place, zoom, fixedSize, signal } = surface
  const resizing = new ResizeObserver(() => {
    const { x, y, width, height } = place.getBoundingClientRect()
    // Hidden for a moment, for example while a tab of the panel changes.
    if (width < 1 || height < 1) return
    const bounds = { x: x * zoom, y: y * zoom, width: width * zoom, height: height * zoom }
    if (!fixedSize) surface.size = bounds
    unlessClosed(invoke('browser:setBounds', { sessionId, ...bounds }))
  })
  resizing.observe(place)
  signal.addEventListener('abort', () => resizing.disconnect())
}

function drawPictures({ sessionId, canvas, signal }: Surface): void {
  const context = canvas.getContext('2d')!
  const askForNext = () => {
    if (!signal.aborted) unlessClosed(invoke('browser:drawn', { sessionId }))
  }
  const draw = (picture: ImageBitmap) => {
    if (canvas.width !== picture.width) canvas.width = picture.width
    if (canvas.height !== picture.height) canvas.height = picture.height
    context.drawImage(picture, 0, 0)
    picture.close()
  }
  const show = async (data: ArrayBuffer, last: Promise<void> | undefined) => {
    // Two pictures are decoded at a time. Waiting for the last one keeps them in order.
    const [picture] = await Promise.allSettled([createImageBitmap(new Blob([data])), last])
    if (picture.status === 'fulfilled') draw(picture.value)
    // Asks for the next picture only now, so that a slow window gets fewer pictures, and a hidden one gets none.
    if (document.hidden) document.addEventListener('visibilitychange', askForNext, { once: true, signal })
    else askForNext()
  }
  let last: Promise<void> | undefined
  const stopPictures = onPicture((data) => {
    last = show(data, last)
  })
  signal.addEventListener('abort', stopPictures)
}

/** Hands the page what the person does there, and answers what it makes of that. */
async function tell<Channel extends 'browser:mouse' | 'browser:key'>(
  surface: Surface,
  channel: Channel,
  input: ChannelInput<Channel>['input'],
): Promise<PageReaction> {
  const { sessionId, onField } = surface
  try {
    const reaction = await invoke(channel, { sessionId, input } as ChannelInput<Channel>)
    if (reaction.field) onField(locateField(surface, reaction.field))
    return reaction
  } catch {
    // The page may have closed, which the tabs tell.
    return {}
  }
}

function locateField({ canvas, size }: Surface, field: PageField): PageField {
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

function handOverPointer(surface: Surface): void {
  const { canvas, keys } = surface
  const listen = listenOn(canvas, surface.signal)
  const readMouse = (type: PageMouseInput['type'], event: MouseEvent): PageMouseInput => {
    const { size } = surface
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

  /** The last move that was not sent yet. Moves are sent one at a time, and those in between are left out. */
  let nextMove: MouseEvent | undefined
  let isMoving = false
  const move = async (event: MouseEvent) => {
    nextMove = event
    if (isMoving) return
    isMoving = true
    while (nextMove) {
      const input = readMouse('mouseMoved', nextMove)
      nextMove = undefined
      const { cursor } = await tell(surface, 'browser:mouse', input)
      if (cursor !== undefined) canvas.style.cursor = cursor
    }
    isMoving = false
  }
  const scroll = (event: MouseEvent, deltaX: number, deltaY: number) =>
    void tell(surface, 'browser:mouse', { ...readMouse('mouseWheel', event), deltaX, deltaY })

  /** Where the finger was last that moves the page. */
  let finger: PointerEvent | undefined
  listen('pointerdown', (event) => {
    canvas.setPointerCapture(event.pointerId)
    if (event.pointerType === 'touch') finger = event
  })
  listen('pointermove', (event) => {
    if (event.pointerId !== finger?.pointerId) return
    scroll(event, finger.clientX - event.clientX, finger.clientY - event.clientY)
    finger = event
  })
  listen('pointerup', () => (finger = undefined))
  listen('mousedown', (event) => {
    event.preventDefault()
    keys.focus({ preventScroll: true })
    void tell(surface, 'browser:mouse', readMouse('mousePressed', event))
  })
  listen('mouseup', (event) => void tell(surface, 'browser:mouse', readMouse('mouseReleased', event)))
  listen('mousemove', (event) => void move(event))
  listen('contextmenu', (event) => event.preventDefault())
  listen('wheel', (event) => {
    event.preventDefault()
    // Some mice count lines.
    const unit = event.deltaMode === WheelEvent.DOM_DELTA_LINE ? 40 : 1
    scroll(event, event.deltaX * unit, event.deltaY * unit)
  })
}

function handOverKeys(surface: Surface): void {
  const { sessionId, keys } = surface
  const listen = listenOn(keys, surface.signal)
  const insert = (text: string) => {
    if (text) unlessClosed(invoke('browser:insertText', { sessionId, text }))
    keys.value = ''
  }
  listen('keydown', (event) => {
    const isCommand = event.ctrlKey || event.metaKey
    // Composed characters arrive as text events.
    if (event.defaultPrevented || event.isComposing || event.key === 'Process' || event.key === 'Dead') return
    if (isCommand && event.key.toLowerCase() === 'v') return
    event.preventDefault()
    if (isCommand && /^[cx]$/i.test(event.key)) void tellFailure(copySelection(sessionId), i18n.t('browser.failed'))
    void tell(surface, 'browser:key', readKey(event))
  })
  listen('keyup', (event) => void tell(surface, 'browser:key', readKey(event)))
  listen('paste', (event) => {
    event.preventDefault()
    if (!event.clipboardData) return
    void tellFailure(pasteIntoPage(sessionId, event.clipboardData), i18n.t('browser.failed'))
  })
  listen('compositionend', (event) => insert(event.data))
  listen('input', (event) => {
    if (!event.isComposing) insert(keys.value)
  })
}

function listenOn(element: HTMLElement, signal: AbortSignal) {
  return <Name extends keyof HTMLElementEventMap>(name: Name, listener: (event: HTMLElementEventMap[Name]) => void) =>
    element.addEventListener(name, listener, { signal, passive: false })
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
