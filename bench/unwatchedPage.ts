/*
 * Runs functions and presses keys in one browser page over the DevTools protocol, through a single
 * WebSocket. Each request takes the next number and leaves a callback under it in a map; the
 * message listener finds that callback by the number in the answer, so answers may come in any
 * order. Connecting has to finish first, because it attaches to the page and keeps the session id
 * that later requests carry.
 */
import { once } from 'node:events'

interface Answer {
  id: number
  result: never
  error?: { message: string }
}

/** Drives the application's page without listening to it: a tester that reads along makes all that arrives there slower. */
export class UnwatchedPage {
  readonly #socket: WebSocket
  readonly #waiting = new Map<number, (answer: Answer) => void>()
  /**
   * Undefined until the page is attached. JSON.stringify leaves such a field out, so the two
   * requests of connect go to the browser itself.
   */
  #sessionId: string | undefined
  #nextId = 1

  static async connect(devToolsUrl: string): Promise<UnwatchedPage> {
    const socket = new WebSocket(devToolsUrl)
    await once(socket, 'open')
    const page = new UnwatchedPage(socket)
    const { targetInfos } = await page.#send<{ targetInfos: { targetId: string; url: string }[] }>('Target.getTargets')
    const { targetId } = targetInfos.find(({ url }) => url.startsWith('http://loomdesk.localhost/'))!
    const { sessionId } = await page.#send<{ sessionId: string }>('Target.attachToTarget', { targetId, flatten: true })
    page.#sessionId = sessionId
    return page
  }

  private constructor(socket: WebSocket) {
    this.#socket = socket
    socket.addEventListener('message', ({ data }) => {
      const answer = JSON.parse(data as string) as Answer
      // Events of the protocol carry no id, so they find no callback and are dropped.
      this.#waiting.get(answer.id)?.(answer)
      this.#waiting.delete(answer.id)
    })
  }

  /** Runs a function there, which may use nothing from outside itself. */
  async evaluate<Parameters extends unknown[], Result>(
    work: (...parameters: Parameters) => Result,
    ...parameters: Parameters
  ): Promise<Awaited<Result>> {
    // The function travels as its source and the parameters as JSON: (a) => a + 1 with 2 becomes
    // ((a) => a + 1)(...[2]).
    const expression = `(${work.toString()})(...${JSON.stringify(parameters)})`
    const options = { expression, awaitPromise: true, returnByValue: true }
    const { result, exceptionDetails } = await this.#send<{
      result: { value: Awaited<Result> }
      exceptionDetails?: { exception?: { description?: string } }
    }>('Runtime.evaluate', options)
    // A function that throws there still gets an answer without an error field, so the request
    // resolves and the exception has to be raised here.
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description)
    return result.value
  }

  /** Presses the key of a letter. */
  async press(letter: string): Promise<void> {
    const upper = letter.toUpperCase()
    const key = { key: letter, code: `Key${upper}`, windowsVirtualKeyCode: upper.charCodeAt(0) }
    await this.#send('Input.dispatchKeyEvent', { ...key, type: 'keyDown', text: letter })
    await this.#send('Input.dispatchKeyEvent', { ...key, type: 'keyUp' })
  }

  close(): void {
    this.#socket.close()
  }

  #send<Result = unknown>(method: string, params: object = {}): Promise<Result> {
    return new Promise((resolve, reject) => {
      const id = this.#nextId++
      this.#waiting.set(id, ({ result, error }) => (error ? reject(new Error(error.message)) : resolve(result)))
      this.#socket.send(JSON.stringify({ id, method, params, sessionId: this.#sessionId }))
    })
  }
}
