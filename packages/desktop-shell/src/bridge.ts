import { randomBytes, timingSafeEqual } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { WebSocketServer, type WebSocket } from 'ws'
import { pageHost, pageOrigin } from './address.ts'
import { connectBridge, type BridgeSettings, type PageMessage, type ShellMessage } from './bridgePage.ts'
import type { PageStorage } from './pageStorage.ts'
import type { WindowOptions } from './shell.ts'

export interface BridgeOptions extends Pick<
  WindowOptions,
  'title' | 'bridgeScript' | 'onRequest' | 'zoom' | 'confirmClose'
> {
  storage: PageStorage
  /** Called while the page does not react, again and again. */
  onHang(): void
  /** Answers the path of the file that the page's global object has under this name. */
  findFile(name: string): Promise<string>
}

// A page that is that far behind hangs. It starts afresh when it comes back.
const maximalBacklogBytes = 256 * 1024 * 1024
const signOfLifeEveryMs = 5000
const filePlace = 'file of the bridge '
const signsMissedInHang = 3
const aheadMs = 2000
const storedAfterMs = 100
const lastWordsMs = 1000
const revisionKey = 'loomdesk.revision'

/** The page's connection with the application. Only a page that knows the token gets it, and only one at a time. */
export class Bridge {
  readonly #options: BridgeOptions
  readonly #token = randomBytes(32).toString('base64url')
  // The page needs no limit: it may already call everything.
  readonly #server = new WebSocketServer({ noServer: true, maxPayload: 0, handleProtocols: () => 'bridge' })
  readonly #timer: NodeJS.Timeout
  #socket: WebSocket | undefined
  /** What was sent before the first page was there. */
  #early: string[] | undefined = []
  #missedSigns = 0

  constructor(options: BridgeOptions) {
    this.#options = options
    this.#timer = setInterval(() => this.#askForSign(), signOfLifeEveryMs).unref()
  }

  /** The script that runs in every frame before the frame's own. */
  get script(): string {
    const settings: BridgeSettings = {
      origin: pageOrigin,
      socketUrl: `ws://${pageHost}/`,
      token: this.#token,
      platform: process.platform,
      title: this.#options.title,
      filePlace,
      aheadMs,
      zoom: this.#options.zoom ?? 1,
      holdsWindow: this.#options.confirmClose !== undefined,
      stored: this.#options.storage.changes,
      storedAfterMs,
      revisionKey,
    }
    return `(${connectBridge.toString()})(${JSON.stringify(settings)}, (shell) => {\n${this.#options.bridgeScript}\n})`
  }

  /** Takes over the connection of a page that knows the token. */
  accept(request: IncomingMessage, socket: Duplex, head: Buffer): boolean {
    const offered = Buffer.from(request.headers['sec-websocket-protocol']?.replaceAll(' ', '') ?? '')
    const expected = Buffer.from(`bridge,${this.#token}`)
    if (offered.length !== expected.length || !timingSafeEqual(offered, expected)) return false
    this.#server.handleUpgrade(request, socket, head, (page) => this.#connect(page))
    return true
  }

  send(event: unknown): void {
    const text = JSON.stringify(['event', event] satisfies ShellMessage)
    if (this.#early) this.#early.push(text)
    else if (this.#socket) post(this.#socket, text)
  }

  /** What comes while there is no page is lost. */
  sendPicture(picture: Uint8Array): void {
    if (this.#socket) post(this.#socket, picture)
  }

  /** Call it when the page is gone. It waits for the last messages of the page. */
  async close(): Promise<void> {
    clearInterval(this.#timer)
    const socket = this.#socket
    if (!socket) return
    const timer = setTimeout(() => socket.terminate(), lastWordsMs)
    await new Promise((resolve) => socket.once('close', resolve))
    clearTimeout(timer)
  }

  #connect(socket: WebSocket): void {
    this.#socket?.terminate()
    this.#socket = socket
    this.#missedSigns = 0
    for (const text of this.#early ?? []) post(socket, text)
    this.#early = undefined
    socket.on('error', () => {})
    socket.on('close', () => {
      if (this.#socket === socket) this.#socket = undefined
    })
    socket.on('message', (data) => {
      const message = JSON.parse((data as Buffer).toString()) as PageMessage
      switch (message[0]) {
        case 'alive':
          this.#missedSigns = 0
          break
        case 'stored':
          this.#options.storage.keep(message[1], message[2])
          break
        case 'file':
          void this.#answer(socket, message[1], 'file', () => this.#options.findFile(`${filePlace}${message[1]}`))
          break
        case 'call': {
          const [, id, channel, argument] = message
          void this.#answer(socket, id, channel, () => this.#options.onRequest(channel, argument))
        }
      }
    })
  }

  async #answer(socket: WebSocket, id: number, channel: string, work: () => Promise<unknown>): Promise<void> {
    try {
      const value = await work()
      post(
        socket,
        JSON.stringify((value === undefined ? ['answer', id] : ['answer', id, value]) satisfies ShellMessage),
      )
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error)
      const message = `Error invoking remote method '${channel}': Error: ${reason}`
      post(socket, JSON.stringify(['failure', id, message] satisfies ShellMessage))
    }
  }

  #askForSign(): void {
    if (!this.#socket) return
    // The signs are counted, not the time: after the machine has slept, the page gets its chance to answer.
    if (this.#missedSigns > 0 && this.#missedSigns % signsMissedInHang === 0) this.#options.onHang()
    this.#missedSigns++
    post(this.#socket, JSON.stringify(['alive?'] satisfies ShellMessage))
  }
}

function post(socket: WebSocket, message: string | Uint8Array): void {
  if (socket.readyState !== socket.OPEN) return
  if (socket.bufferedAmount > maximalBacklogBytes) socket.terminate()
  else socket.send(message)
}
