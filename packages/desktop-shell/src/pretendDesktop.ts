import { once } from 'node:events'
import { createRequire } from 'node:module'
import { createServer, type Socket } from 'node:net'
import { join } from 'node:path'

interface Message {
  type: number
  serial: number
  replySerial?: number
  path?: string
  interface?: string
  member?: string
  errorName?: string
  signature?: string
  body?: unknown[]
}

/** The package has no types for this part of it. */
const { marshall, unmarshalMessages } = createRequire(import.meta.url)('@homebridge/dbus-native/lib/message.js') as {
  marshall(message: Message): Buffer
  unmarshalMessages(stream: Socket, onMessage: (message: Message) => void): void
}

interface Notification {
  id: number
  title: string
  body: string
}

const [CALL, ANSWER, FAILURE, SIGNAL] = [1, 2, 3, 4]
const DAEMON = { path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus' }
const WATCHER = 'org.kde.StatusNotifierWatcher'
const NOTIFICATIONS = { path: '/org/freedesktop/Notifications', interface: 'org.freedesktop.Notifications' }
const ICON = { path: '/StatusNotifierItem', interface: 'org.kde.StatusNotifierItem' }
const MENU = { path: '/MenuBar', interface: 'com.canonical.dbusmenu' }

/** Answers the type of the answer, then its values. */
type Method = (...values: never[]) => readonly [types: string, ...values: unknown[]] | void

/** A Linux desktop for tests, with one program: the session bus, notifications, and a panel that comes and goes. */
export class PretendDesktop {
  readonly address: string
  readonly notifications: Notification[] = []
  readonly #server = createServer((socket) => void this.#serve(socket))
  readonly #answers = new Map<number, (message: Message) => void>()
  #program: Socket | undefined
  #serial = 0
  #hasPanel = false
  #icon = Promise.withResolvers<void>()

  static async start(folder: string): Promise<PretendDesktop> {
    const desktop = new PretendDesktop(join(folder, 'bus'))
    desktop.#server.listen(join(folder, 'bus'))
    await once(desktop.#server, 'listening')
    return desktop
  }

  private constructor(path: string) {
    this.address = `unix:path=${path}`
  }

  openPanel(): void {
    this.#hasPanel = true
    this.#signal(DAEMON, 'NameOwnerChanged', 'sss', WATCHER, '', ':1.2')
  }

  closePanel(): void {
    this.#hasPanel = false
    this.#icon = Promise.withResolvers<void>()
    this.#signal(DAEMON, 'NameOwnerChanged', 'sss', WATCHER, ':1.2', '')
  }

  /** Resolves when the panel shows the program's icon. */
  seeIcon(): Promise<void> {
    return this.#icon.promise
  }

  async pressIcon(): Promise<void> {
    await this.#call(ICON, 'Activate', 'ii', 0, 0)
  }

  /** The lines of the icon's menu. */
  async readMenu(): Promise<string[]> {
    return (await this.#readItems()).map(({ label }) => label)
  }

  async choose(label: string): Promise<void> {
    const item = (await this.#readItems()).find((each) => each.label === label)
    await this.#call(MENU, 'Event', 'isvu', item!.id, 'clicked', ['i', 0], 0)
  }

  press({ id }: Notification): void {
    this.#signal(NOTIFICATIONS, 'ActionInvoked', 'us', id, 'default')
  }

  /** The bus dies, and everything with it. */
  end(): void {
    this.#server.close()
    this.#program?.destroy()
  }

  readonly #methods: Readonly<Record<string, Method>> = {
    Hello: () => ['s', ':1.1'],
    AddMatch() {},
    Get: () => {
      if (!this.#hasPanel) throw new Error('There is no panel.')
      return ['v', ['b', true]]
    },
    RegisterStatusNotifierItem: () => {
      if (!this.#hasPanel) throw new Error('There is no panel.')
      this.#icon.resolve()
    },
    Notify: (_: string, __: number, ___: string, title: string, body: string) => {
      const id = this.notifications.length + 1
      this.notifications.push({ id, title, body })
      return ['u', id]
    },
  }

  async #serve(socket: Socket): Promise<void> {
    this.#program = socket
    socket.on('error', () => {})
    // The program says who it is, and then that it begins.
    await readLine(socket)
    socket.write('OK 0123456789abcdef\r\n')
    await readLine(socket)
    unmarshalMessages(socket, (message) => this.#receive(message))
  }

  #receive({ type, serial, replySerial, member = '', body = [], ...rest }: Message): void {
    if (type === ANSWER || type === FAILURE) this.#answers.get(replySerial!)?.({ type, serial, body, ...rest })
    if (type !== CALL) return
    try {
      const [signature, ...values] = this.#methods[member]!(...(body as never[])) ?? []
      this.#send({ type: ANSWER, replySerial: serial, signature, body: values })
    } catch (error) {
      this.#send({
        type: FAILURE,
        replySerial: serial,
        errorName: 'pretend.Failed',
        signature: 's',
        body: [String(error)],
      })
    }
  }

  #send(message: Omit<Message, 'serial'>): number {
    this.#program?.write(marshall({ ...message, serial: ++this.#serial }))
    return this.#serial
  }

  #signal(source: { path: string; interface: string }, member: string, signature: string, ...body: unknown[]): void {
    this.#send({ type: SIGNAL, ...source, member, signature, body })
  }

  async #call(object: { path: string; interface: string }, member: string, signature: string, ...body: unknown[]) {
    const { promise, resolve } = Promise.withResolvers<Message>()
    this.#answers.set(this.#send({ type: CALL, ...object, member, signature, body }), resolve)
    const answer = await promise
    if (answer.type === FAILURE) throw new Error(String(answer.body?.[0]))
    return answer.body
  }

  async #readItems() {
    type Item = [id: number, properties: [string, [unknown, unknown[]]][]]
    const [, [, , children]] = (await this.#call(MENU, 'GetLayout', 'iias', 0, -1, [])) as [
      number,
      [number, unknown, [unknown, [Item]][]],
    ]
    return children.map(([, [[id, properties]]]) => {
      const values = Object.fromEntries(properties.map(([name, [, [value]]]) => [name, String(value)]))
      return { id, label: values['label'] ?? values['type'] ?? '' }
    })
  }
}

async function readLine(socket: Socket): Promise<void> {
  for (let byte: Buffer | null = null; byte?.[0] !== 0x0a; byte = socket.read(1) as Buffer | null) {
    if (socket.readableLength === 0) await once(socket, 'readable')
  }
}
