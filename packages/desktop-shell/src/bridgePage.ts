import type { StoredChange } from './pageStorage.ts'

// This function runs in the page, as text: it may use nothing from outside itself. What a page offers that Node.js lacks is
// declared here.
interface PageGlobals {
  top: unknown
  self: unknown
  location: { origin: string; protocol: string; reload(): void }
  document: { title: string }
  navigation?: {
    addEventListener(
      type: 'navigate',
      listener: (event: Event & { destination: { url: string }; downloadRequest: string | null }) => void,
    ): void
  }
  addEventListener(type: string, listener: (event: Event) => void): void
  reportError(error: unknown): void
  localStorage: {
    getItem(key: string): string | null
    setItem(key: string, value: string): void
    removeItem(key: string): void
  }
}

export interface BridgeSettings {
  origin: string
  socketUrl: string
  token: string
  platform: string
  title: string
  zoom: number
  /** Where the page lays a file whose path it asks for. The question's id follows. */
  filePlace: string
  /** How long the answer to a call that was made ahead waits for the page. */
  aheadMs: number
  /** Whether the shell wants to be asked before the window closes. */
  holdsWindow: boolean
  /** What the page has stored last, which the browser may have lost. */
  stored: Record<string, StoredChange>
  /** The first change of the storage is told at once. How long those are gathered that follow. */
  storedAfterMs: number
  /** Where the local storage counts its changes. */
  revisionKey: string
}

/** From the page: a call, the question where a file lies, what it has stored, or the sign that it still works. */
export type PageMessage =
  | ['call', id: number, channel: string, argument?: unknown]
  | ['file', id: number]
  | ['stored', entries: [key: string, value: string | null][], revision: number]
  | ['alive']

/** To the page: what became of a call, an event, or the question whether it still works. */
export type ShellMessage =
  | ['answer', id: number, value?: unknown]
  | ['failure', id: number, message: string]
  | ['event', event: unknown]
  | ['alive?']

/**
 * Connects the page with the shell and gives the bridge script its scope. It runs in every frame before the frame's own
 * scripts, and does nothing but in the main frame of the application's page.
 */
export function connectBridge(settings: BridgeSettings, runBridgeScript: (shell: object) => void): void {
  const page = globalThis as unknown as PageGlobals
  // A page made from a blob: address has the same origin.
  if (page.top !== page.self || page.location.origin !== settings.origin || page.location.protocol !== 'http:') return

  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const listeners = new Set<(event: unknown) => void>()
  const pictureListeners = new Set<(picture: ArrayBuffer) => void>()
  const earlyCalls: string[] = []
  /**
   * The answers to calls that were made ahead of the page, by their text. There are none after an event, which may have
   * changed them.
   */
  let earlyAnswers: Map<string, Promise<unknown>> | undefined = new Map()
  /** What came before the first listener. */
  let earlyEvents: unknown[] | undefined = []
  let nextId = 1
  let isOpen = false

  // The server picks the first of the two names, so the socket does not carry the token.
  const socket = new WebSocket(settings.socketUrl, ['bridge', settings.token])
  socket.binaryType = 'arraybuffer'
  const post = socket.send.bind(socket)
  socket.addEventListener('open', () => {
    isOpen = true
    for (const text of earlyCalls.splice(0)) post(text)
  })
  // Events are lost now. Only a fresh page knows again how things stand.
  socket.addEventListener('close', () => setTimeout(() => page.location.reload(), 1000))
  socket.addEventListener('message', ({ data }) => {
    if (data instanceof ArrayBuffer) {
      for (const listener of pictureListeners) listener(data)
      return
    }
    const message = JSON.parse(data as string) as ShellMessage
    switch (message[0]) {
      case 'answer':
        waiting.get(message[1])?.resolve(message[2])
        waiting.delete(message[1])
        break
      case 'failure':
        waiting.get(message[1])?.reject(new Error(message[2]))
        waiting.delete(message[1])
        break
      case 'event':
        earlyAnswers = undefined
        earlyEvents?.push(message[1])
        for (const listener of listeners) listener(message[1])
        break
      case 'alive?':
        post('["alive"]')
        break
    }
  })

  // Addresses that no web server answers, such as mail links, would start another program.
  page.navigation?.addEventListener('navigate', (event) => {
    if (event.downloadRequest === null && !/^https?:/.test(event.destination.url)) event.preventDefault()
  })
  // The shell hears of it and decides.
  if (settings.holdsWindow) page.addEventListener('beforeunload', (event) => event.preventDefault())
  page.addEventListener('DOMContentLoaded', () => {
    page.document.title ||= settings.title
  })

  const tell = (message: PageMessage) => {
    const text = JSON.stringify(message)
    if (isOpen) post(text)
    else earlyCalls.push(text)
  }
  const ask = (id: number, message: PageMessage) =>
    new Promise((resolve, reject) => {
      waiting.set(id, { resolve, reject })
      tell(message)
    })

  const call = (channel: string, argument?: unknown) => {
    const id = nextId++
    return ask(id, argument === undefined ? ['call', id, channel] : ['call', id, channel, argument])
  }

  const { localStorage } = page
  const readRevision = () => Number(localStorage.getItem(settings.revisionKey) ?? 0)
  const restoreStorage = () => {
    const saved = readRevision()
    for (const [key, { value, revision }] of Object.entries(settings.stored)) {
      if (revision <= saved) continue
      if (value === null) localStorage.removeItem(key)
      else localStorage.setItem(key, value)
      localStorage.setItem(settings.revisionKey, String(Math.max(revision, readRevision())))
    }
  }
  try {
    restoreStorage()
  } catch {
    // The browser's storage is full, so the page goes without the entry.
  }
  let isGathering = false
  /** The keys of what the shell does not have yet. */
  const changed = new Set<string>()
  const tellStored = () => {
    if (changed.size === 0) return
    const revision = readRevision() + 1
    try {
      localStorage.setItem(settings.revisionKey, String(revision))
    } catch {
      // The browser's storage is full. The next page gets these changes once more.
    }
    tell(['stored', Array.from(changed, (key) => [key, localStorage.getItem(key)]), revision])
    changed.clear()
  }
  page.addEventListener('pagehide', tellStored)

  runBridgeScript({
    platform: settings.platform,
    zoom: settings.zoom,
    invoke(channel: string, argument?: unknown) {
      const text = JSON.stringify([channel, argument])
      const early = earlyAnswers?.get(text)
      earlyAnswers?.delete(text)
      return early ?? call(channel, argument)
    },
    async invokeAhead(channel: string, argument?: unknown) {
      if (!earlyAnswers) throw new Error('An event has come, and the page has to call itself.')
      const text = JSON.stringify([channel, argument])
      const answer = call(channel, argument)
      earlyAnswers.set(text, answer)
      setTimeout(() => earlyAnswers?.delete(text), settings.aheadMs)
      return answer
    },
    async getFilePath(file: object) {
      const id = nextId++
      const place = settings.filePlace + id
      // The shell finds the file there, and only the browser knows its path.
      Object.defineProperty(globalThis, place, { value: file, configurable: true })
      try {
        return await ask(id, ['file', id])
      } finally {
        Reflect.deleteProperty(globalThis, place)
      }
    },
    onEvent(listener: (event: unknown) => void) {
      // One of its own for each call, so that the same function can listen twice, and one that fails stops no other.
      const subscription = (event: unknown) => {
        try {
          listener(event)
        } catch (error) {
          page.reportError(error)
        }
      }
      listeners.add(subscription)
      const missed = earlyEvents ?? []
      earlyEvents = undefined
      for (const event of missed) subscription(event)
      return () => void listeners.delete(subscription)
    },
    onPicture(listener: (picture: ArrayBuffer) => void) {
      pictureListeners.add(listener)
      return () => void pictureListeners.delete(listener)
    },
    keepStored(key: string) {
      changed.add(key)
      if (isGathering) return
      isGathering = true
      tellStored()
      setTimeout(() => {
        isGathering = false
        tellStored()
      }, settings.storedAfterMs)
    },
    expose: (name: string, value: object) =>
      void Object.defineProperty(globalThis, name, { value: Object.freeze(value), enumerable: true }),
  })
}
