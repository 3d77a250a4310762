// These functions run in a page, as text: they may use nothing from outside themselves. They get a world of their own there, so
// that the page cannot deceive them.

/** What a person has copied, in each form that its program offers. */
export interface CopiedContent {
  text: string
  html: string
  pngBase64?: string
}

/** What a page offers that Node.js lacks. */
interface PageElement {
  localName: string
  type: string
  value: string
  min: string
  max: string
  step: string
  id: string
  className: unknown
  innerText?: string
  disabled?: boolean
  readOnly?: boolean
  multiple?: boolean
  size?: number
  selected: boolean
  selectedIndex: number
  label: string
  index: number
  options: ArrayLike<PageElement>
  isContentEditable: boolean
  selectionStart: number | null
  selectionEnd: number | null
  parentElement: PageElement | null
  shadowRoot: PageRoot | null
  contentDocument?: PageRoot | null
  control?: PageElement | null
  ownerDocument: { activeElement: PageElement | null }
  closest(selector: string): PageElement | null
  /** Absent for a document. */
  matches?(selector: string): boolean
  checkVisibility(): boolean
  click?(): void
  contains(other: unknown): boolean
  getRootNode(): { host?: PageElement }
  getBoundingClientRect(): { x: number; y: number; width: number; height: number }
  focus(): void
  select(): void
  dispatchEvent(event: Event): boolean
  autocomplete: string
}
interface PageRoot {
  activeElement: PageElement | null
  elementFromPoint(x: number, y: number): PageElement | null
  caretRangeFromPoint?(x: number, y: number): PageRange | null
  body: PageElement
  head: PageElement
  title: string
  execCommand(command: string, hasInterface?: boolean, value?: string): boolean
}
interface PageClipboard {
  items: { add(file: File): void }
  clearData(): void
  setData(type: string, data: string): void
}
interface PageBlob {
  text(): Promise<string>
  arrayBuffer(): Promise<ArrayBuffer>
}
declare const navigator: {
  /** The clipboard. Absent unless the page has come by a safe way. */
  clipboard?: {
    addEventListener(name: string, listener: () => void): void
    read(): Promise<{ types: string[]; getType(type: string): Promise<PageBlob> }[]>
  }
  userActivation: { isActive: boolean }
}
interface PageCopying extends Event {
  clipboardData: PageClipboard
}
declare const addEventListener: (name: string, listener: (event: PageCopying) => void, options?: object) => void
declare const top: unknown
declare const tellTitle: (title: string) => void
declare const tellCopied: (nothing: string) => void
declare const MutationObserver: new (listener: () => void) => { observe(node: PageElement, options: object): void }
declare const ClipboardEvent: new (name: string, options: object) => Event
declare const DataTransfer: new () => PageClipboard
interface PageRange {
  startContainer: { nodeType: number }
  selectNodeContents(node: unknown): void
  getClientRects(): ArrayLike<{ x: number; y: number; width: number; height: number }>
}
declare const document: PageRoot
declare const origin: string
declare const getSelection: () => {
  selectAllChildren(node: PageElement): void
  collapseToEnd(): void
  toString(): string
}
declare const getComputedStyle: (element: PageElement) => { cursor: string; userSelect: string }

/**
 * Chooses what the mouse cannot hit: an option, also of a closed list, and what has no size, such as a box that its site has
 * hidden to draw another. Answers false for anything else, and fails where a click does nothing.
 */
export function chooseOption(option: PageElement): boolean {
  // The page as a whole is no element.
  if (!option.matches) return false
  const list = option.localName === 'option' ? option.closest('select') : null
  // A disabled group disables its options.
  if ([option, list].some((element) => element?.matches?.(':disabled'))) throw new Error('This element is disabled.')
  if (!list) {
    const { width, height } = option.getBoundingClientRect()
    const hasSize = width > 1 && height > 1
    // Drawings know no "click".
    if (hasSize || !option.click || !option.checkVisibility()) return false
    option.click()
    return true
  }
  if (list.multiple) option.selected = !option.selected
  else list.selectedIndex = option.index
  for (const type of ['input', 'change']) list.dispatchEvent(new Event(type, { bubbles: true }))
  return true
}

/** Whether a click that hits the other node counts as one on this element. */
export function isReachedBy(target: PageElement, hit: PageElement): boolean {
  if (hit.contains(target)) return true
  for (let element: PageElement | null | undefined = hit; element;) {
    if (element === target || element.control === target) return true
    element = element.parentElement ?? element.getRootNode().host
  }
  return false
}

export function nameElement(node: PageElement): string {
  // The node may be a text node.
  const element = node.localName ? node : node.parentElement!
  const text = (element.innerText ?? '').trim().replaceAll(/\s+/g, ' ').slice(0, 80)
  return element.localName + (element.id ? `#${element.id}` : '') + (text ? ` "${text}"` : '')
}

/** Gets ready for the text: "line" is a field that Enter sends, and the value of a "value" cannot be typed. */
export function prepareTyping(field: PageElement): 'line' | 'text' | 'value' | 'other' {
  if (field.localName === 'input' || field.localName === 'textarea') {
    if (field.disabled || field.readOnly) throw new Error('This field cannot be changed.')
    if (/^(date|time|datetime-local|month|week|color|range)$/.test(field.type)) return 'value'
    field.focus()
    // Typing replaces the selected text.
    field.select()
    return field.localName === 'input' ? 'line' : 'text'
  }
  field.focus()
  if (!field.isContentEditable) {
    // Some elements hand the focus on to a field within.
    let inner = field.ownerDocument.activeElement
    while (inner?.shadowRoot?.activeElement) inner = inner.shadowRoot.activeElement
    const isField = inner && (/^(?:input|textarea)$/.test(inner.localName) || inner.isContentEditable)
    if (!isField) throw new Error('This is no field for text.')
    return 'other'
  }
  getSelection().selectAllChildren(field)
  getSelection().collapseToEnd()
  return 'text'
}

/** Frameworks hear of it, as their own ways to the value lie in the page's world. */
export function setValue(field: PageElement, value: string | number): void {
  if (typeof value === 'number') {
    field.selectedIndex = value
  } else {
    field.value = value
    if (value !== '' && field.value === '') throw new Error(`The field takes no "${value}". Its type is ${field.type}.`)
  }
  for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }))
}

/** Writes a secret into a field of its site, and answers why not. Without a value it only looks. */
export function enterSecret(
  field: PageElement,
  kind: 'username' | 'password',
  site: string,
  value?: string,
): string | undefined {
  if (origin !== site) return 'origin-changed'
  if (field.localName !== 'input') return 'not-input'
  if (field.disabled || field.readOnly) return 'not-editable'
  const isForPassword = field.type === 'text' && /\b(?:current|new)-password\b/.test(field.autocomplete)
  const fits =
    kind === 'password' ? field.type === 'password' || isForPassword : /^(?:text|email|tel)$/.test(field.type)
  if (!fits) return `wrong-type:${field.type}`
  if (value === undefined) return undefined
  field.value = value
  for (const type of ['focus', 'input', 'change', 'blur', 'focusout']) {
    field.dispatchEvent(new Event(type, { bubbles: type !== 'focus' && type !== 'blur' }))
  }
  return undefined
}

export function focusField(field: PageElement): void {
  field.focus()
}

/**
 * What the window has to know of a place in the page: the pointer's shape, and where the person opens something, the field whose
 * list or calendar would be outside of the picture. Without a place, it is about the field that has the focus.
 */
export function readPlace(place: { x: number; y: number } | undefined, isOpening: boolean) {
  let root = document
  let [left, top] = [0, 0]
  let element: PageElement | null = null
  for (let inner: PageRoot | null | undefined = root; inner;) {
    const next: PageElement | null = place ? inner.elementFromPoint(place.x - left, place.y - top) : inner.activeElement
    if (!next || next === element) break
    root = inner
    element = next
    inner = next.shadowRoot ?? next.contentDocument
    if (!inner || next.shadowRoot) continue
    const frame = next.getBoundingClientRect()
    left += frame.x
    top += frame.y
  }
  if (!element) return {}

  const { x, y, width, height } = element.getBoundingClientRect()
  const isField = !element.disabled && !element.readOnly
  const isList = element.localName === 'select' && !element.multiple && (element.size ?? 0) <= 1
  const isCalendar = /^(date|time|datetime-local|month|week)$/.test(element.type)
  // The text of a date is changed in its place. Only the sign behind it opens the calendar.
  const isOnSign = !place || place.x - left > x + width - 28
  const opens = isList || (element.localName === 'input' && (element.type === 'color' || (isCalendar && isOnSign)))
  if (!isOpening || !isField || !opens) return { cursor: readCursor(element) }
  ;(globalThis as { field?: PageElement }).field = element
  return { cursor: readCursor(element), field: describeField(element) }

  function describeField(field: PageElement) {
    return {
      type: isList ? 'select' : field.type,
      bounds: { x: x + left, y: y + top, width, height },
      value: field.value,
      min: field.min ?? '',
      max: field.max ?? '',
      step: field.step ?? '',
      options: Array.from(isList ? field.options : [], (option) => ({
        label: option.label,
        group: option.closest('optgroup')?.label ?? '',
        isDisabled: option.disabled === true,
        isChosen: option.selected,
      })),
    }
  }

  function readCursor(element: PageElement): string {
    const { cursor, userSelect } = getComputedStyle(element)
    if (cursor !== 'auto' || !place || userSelect === 'none') return cursor === 'auto' ? 'default' : cursor
    const text = root.caretRangeFromPoint?.(place.x - left, place.y - top)
    if (text?.startContainer.nodeType !== 3) return element.isContentEditable ? 'text' : 'default'
    text.selectNodeContents(text.startContainer)
    const isOnText = Array.from(text.getClientRects()).some(
      (line) =>
        place.x - left >= line.x &&
        place.x - left <= line.x + line.width &&
        place.y - top >= line.y &&
        place.y - top <= line.y + line.height,
    )
    return isOnText ? 'text' : 'default'
  }
}

/** Answers the frame that has the focus, where a function of this document cannot look into it. */
export function findFocusedFrame(): PageElement | null {
  let field: PageElement | null = null
  for (
    let inner = document.activeElement;
    inner;
    inner = (field.shadowRoot ?? field.contentDocument)?.activeElement ?? null
  ) {
    field = inner
  }
  return field?.localName === 'iframe' && !field.contentDocument ? field : null
}

/**
 * Gets a paste ready. Answers whether the page's own clipboard now holds the content, and the browser has to paste it: only that
 * keeps the formatting and leaves out its scripts. No page can copy a picture, which is handed over at once.
 */
export function preparePaste({ text, html, pngBase64 }: CopiedContent): boolean {
  const fill = (clipboard: PageClipboard) => {
    if (text) clipboard.setData('text/plain', text)
    if (html) clipboard.setData('text/html', html)
  }
  if (!pngBase64) {
    const copy = (event: PageCopying) => {
      // The page would take it for a copy of its own.
      event.stopImmediatePropagation()
      event.preventDefault()
      event.clipboardData.clearData()
      fill(event.clipboardData)
    }
    addEventListener('copy', copy, { capture: true, once: true })
    return document.execCommand('copy')
  }
  const clipboardData = new DataTransfer()
  fill(clipboardData)
  const bytes = Uint8Array.from(atob(pngBase64), (character) => character.charCodeAt(0))
  clipboardData.items.add(new File([bytes], 'image.png', { type: 'image/png' }))
  let field = document.activeElement ?? document.body
  while (field.shadowRoot?.activeElement) field = field.shadowRoot.activeElement
  const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true, composed: true })
  const isTaken = !field.dispatchEvent(paste)
  if (!isTaken && field.isContentEditable) {
    document.execCommand('insertHTML', false, `<img src="data:image/png;base64,${pngBase64}">`)
  }
  return false
}

/** Tells each title that the page gives itself. The browser tells only of that with which it loads. */
export function watchTitle(): void {
  if (top !== globalThis) return
  let last = ''
  const tell = () => {
    if (document.title === last) return
    last = document.title
    tellTitle(last)
  }
  addEventListener('DOMContentLoaded', () => {
    new MutationObserver(tell).observe(document.head, { subtree: true, childList: true, characterData: true })
    tell()
  })
}

/** Tells when the page has copied something because somebody has used it. */
export function watchCopying(): void {
  if (top !== globalThis) return
  navigator.clipboard?.addEventListener('clipboardchange', () => {
    if (navigator.userActivation.isActive) tellCopied('')
  })
}

/** What the page has copied, which no other program sees. */
export async function readClipboard(): Promise<CopiedContent> {
  const [item] = (await navigator.clipboard?.read()) ?? []
  const read = async (type: string) => (item?.types.includes(type) ? item.getType(type) : undefined)
  const [text, html, picture] = await Promise.all(['text/plain', 'text/html', 'image/png'].map(read))
  const bytes = picture && new Uint8Array(await picture.arrayBuffer())
  return {
    text: (await text?.text()) ?? '',
    html: (await html?.text()) ?? '',
    pngBase64: bytes && btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join('')),
  }
}

/** The text that the person has marked, also within a field. */
export function readSelection(): string {
  let field = document.activeElement
  while (field?.shadowRoot?.activeElement) field = field.shadowRoot.activeElement
  const { selectionStart: start, selectionEnd: end } = field ?? {}
  if (field && typeof start === 'number' && typeof end === 'number' && field.type !== 'password') {
    return field.value.slice(start, end)
  }
  return getSelection().toString()
}
