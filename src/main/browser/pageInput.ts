import { withTimeout } from '@loomdesk/engine-shared'
import type { ChannelRequest } from '@loomdesk/ipc'
import type { PageReaction } from '@loomdesk/ipc/areas/browser'
import type { BrowserController } from './browserController.ts'
import { type CopiedContent, focusField, preparePaste, readPlace, readSelection, setValue } from './pageScripts.ts'

type MouseInput = ChannelRequest<'browser:mouse'>['input']
type KeyInput = ChannelRequest<'browser:key'>['input']

/** How long a step of the person waits for what the page tells of its place. A busy page tells nothing. */
const BUSY_MS = 300

/** The keys in the bits of `modifiers`. */
const CTRL = 2
const META = 4

/** Hands a page what the person does in the window. */
export class PageInput {
  readonly #controller: BrowserController
  /** The last step. A press asks the page first, and what follows must not overtake it. */
  #last: Promise<unknown> = Promise.resolve()
  /** The DevTools session of the frame that gets the keys. Unknown once the person may have gone elsewhere. */
  #keySession: string | undefined

  constructor(controller: BrowserController) {
    this.#controller = controller
  }

  async mouse(input: MouseInput): Promise<PageReaction> {
    const isMove = input.type === 'mouseMoved'
    const reaction = await this.#inTurn(async () => {
      if (!isMove) this.#begin()
      if (input.type === 'mousePressed' && input.button === 'left' && !this.#controller.isPicking) {
        const { field } = await this.#readPlace(input, true)
        // The page would open its list where nobody sees it.
        if (field) return { field }
      }
      this.#send('Input.dispatchMouseEvent', input)
      if (!isMove) this.#keySession = undefined
      return {}
    })
    // What the person does next does not wait for the pointer's shape.
    return isMove ? { cursor: (await this.#readPlace(input, false)).cursor } : reaction
  }

  key(input: KeyInput): Promise<PageReaction> {
    return this.#inTurn(async () => {
      if (input.type !== 'keyUp') this.#begin()
      const opensList = input.key === ' ' || (input.key === 'ArrowDown' && input.modifiers === 1)
      if (opensList && input.type !== 'keyUp') {
        const { field } = await this.#readPlace(undefined, true)
        if (field) return { field }
      }
      if (input.type !== 'keyUp') this.#controller.protection.watch.followPerson(input.key, input.text)
      this.#send('Input.dispatchKeyEvent', input, await this.#findKeySession())
      if (input.key === 'Tab') this.#keySession = undefined
      return {}
    })
  }

  async insertText(text: string): Promise<void> {
    await this.#inTurn(async () => {
      this.#begin()
      this.#controller.protection.watch.followPerson('', text)
      this.#send('Input.insertText', { text }, await this.#findKeySession())
      return {}
    })
  }

  async paste(content: CopiedContent): Promise<void> {
    await this.#inTurn(async () => {
      this.#begin()
      this.#controller.isPasting = true
      this.#controller.protection.watch.followPerson('', content.text)
      if (!(await this.#controller.frames.evaluateFocused(preparePaste, content))) return
      const modifiers = process.platform === 'darwin' ? META : CTRL
      const press = { type: 'rawKeyDown', key: 'v', code: 'KeyV', windowsVirtualKeyCode: 86, modifiers }
      // The window tells when the key is up again.
      this.#send('Input.dispatchKeyEvent', { ...press, commands: ['paste'] }, await this.#findKeySession())
    })
  }

  readSelection(): Promise<string> {
    return this.#inTurn(() => this.#controller.frames.evaluateFocused(readSelection))
  }

  /** Fills the field that the last reaction has named. */
  async fillField(value: string | number): Promise<void> {
    await this.#controller.frames.evaluateField(setValue, value)
  }

  #begin(): void {
    this.#controller.driver = 'person'
    this.#controller.isPasting = false
  }

  async #readPlace(place: MouseInput | undefined, isOpening: boolean): Promise<PageReaction> {
    const { frames } = this.#controller
    const at = place && { x: place.x, y: place.y }
    const found = withTimeout(frames.evaluate(readPlace, at, isOpening), BUSY_MS, 'The page is busy.')
    const reaction: PageReaction = await found.catch(() => ({}))
    if (reaction.field) await frames.evaluateField(focusField)
    return reaction
  }

  async #findKeySession(): Promise<string | undefined> {
    if (this.#keySession === undefined) {
      const finding = withTimeout(this.#controller.frames.findFocus(), BUSY_MS, 'The page is busy.')
      this.#keySession = (await finding.catch(() => undefined))?.sessionId
    }
    return this.#keySession
  }

  #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const turn = this.#last.then(work)
    this.#last = turn.catch(() => {})
    return turn
  }

  /** The page answers once it has worked on it, which may take any time. */
  #send(method: string, parameters: object, sessionId?: string): void {
    this.#controller.view.send(method, parameters, sessionId).catch(() => {})
  }
}
