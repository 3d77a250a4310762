/*
 * Plays the bus daemon, notification service and tray panel of a desktop on a Unix socket, so that
 * a test can see and press what a program shows there. Each connection goes through the text
 * handshake in #serve and then sends binary messages to #receive, which answers calls from
 * #methods and hands replies to the #call that waits for them. Signals go to every program past
 * the handshake, calls only to the one that last asked to register an icon. So a test awaits
 * seeIcon before it presses the icon or reads the menu.
 */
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

/**
 * A Linux desktop for tests: the session bus, notifications, and a panel that comes and goes. Several programs may connect, of
 * which one has an icon.
 */
export class PretendDesktop {
  readonly address: string
  readonly notifications: Notification[] = []
  readonly #server = createServer((socket) => void this.#serve(socket))
  readonly #answers = new Map<number, (message: Message) => void>()
  readonly #programs = new Set<Socket>()
  /** The program that shows the icon. */
  #program: Socket | undefined
  /**
   * Shared by answers, signals and calls. It is raised before use, so the first is 1, as D-Bus
   * does not allow 0.
   */
  #serial = 0
  #hasPanel = false
  #icon = Promise.withResolvers<void>()
  #notification = Promise.withResolvers<Notification>()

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
    // A fresh promise, so that seeIcon then waits until the program registers again, instead of
    // finding the earlier registration.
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

  /** The lines of the icon's menu. Those that cannot be chosen stand in brackets. */
  async readMenu(): Promise<string[]> {
    return (await this.#readItems()).map(({ label, isOff }) => (isOff ? `(${label})` : label))
  }

  async choose(label: string): Promise<void> {
    // Compares the bare label, without the brackets that readMenu adds. When no line has it, item
    // is undefined and the next statement throws.
    const item = (await this.#readItems()).find((each) => each.label === label)
    await this.#call(MENU, 'Event', 'isvu', item!.id, 'clicked', ['i', 0], 0)
  }

  /** Resolves as soon as the program has been answered, which may not have read that yet. */
  seeNotification(): Promise<Notification> {
    return this.#notification.promise
  }

  press({ id }: Notification): void {
    this.#signal(NOTIFICATIONS, 'ActionInvoked', 'us', id, 'default')
  }

  /** The bus dies, and everything with it. */
  end(): void {
    this.#server.close()
    for (const program of this.#programs) program.destroy()
  }

  /**
   * Found by the member's name alone, whatever path or interface the call has. What a method
   * throws reaches the program as a failure, and one that returns nothing gives an empty answer.
   */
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
      const notification = { id: this.notifications.length + 1, title, body }
      this.notifications.push(notification)
      this.#notification.resolve(notification)
      // The next caller waits for the next notification. One that has already come is only in
      // notifications, so a test calls seeNotification before it causes one.
      this.#notification = Promise.withResolvers()
      return ['u', notification.id]
    },
  }

  async #serve(socket: Socket): Promise<void> {
    socket.on('error', () => {})
    socket.on('close', () => this.#programs.delete(socket))
    // The first pass has no line yet and writes nothing. A client sends a zero byte before AUTH,
    // so the word is searched for anywhere in the line. Other requests get an error, after which
    // the client can still send BEGIN.
    for (let line = ''; line !== 'BEGIN'; line = await readLine(socket)) {
      if (line !== '') socket.write(line.includes('AUTH') ? 'OK 0123456789abcdef\r\n' : 'ERROR\r\n')
    }
    this.#programs.add(socket)
    unmarshalMessages(socket, (message) => this.#receive(socket, message))
  }

  #receive(socket: Socket, message: Message): void {
    const { type, serial, replySerial, member = '', body = [] } = message
    if (type === ANSWER || type === FAILURE) this.#answers.get(replySerial!)?.(message)
    if (type !== CALL) return
    // Set before the method resolves #icon, so that a test which has awaited seeIcon can call the
    // program.
    if (member === 'RegisterStatusNotifierItem') this.#program = socket
    const reply = { replySerial: serial, serial: ++this.#serial }
    try {
      // An unknown member throws here as well, so its caller gets a failure instead of waiting for
      // an answer.
      const [signature, ...values] = this.#methods[member]!(...(body as never[])) ?? []
      socket.write(marshall({ ...reply, type: ANSWER, signature, body: values }))
    } catch (error) {
      socket.write(
        marshall({ ...reply, type: FAILURE, errorName: 'pretend.Failed', signature: 's', body: [String(error)] }),
      )
    }
  }

  #signal(source: { path: string; interface: string }, member: string, signature: string, ...body: unknown[]): void {
    const message = marshall({ type: SIGNAL, serial: ++this.#serial, ...source, member, signature, body })
    for (const program of this.#programs) program.write(message)
  }

  async #call(object: { path: string; interface: string }, member: string, signature: string, ...body: unknown[]) {
    const { promise, resolve } = Promise.withResolvers<Message>()
    const serial = ++this.#serial
    this.#answers.set(serial, resolve)
    this.#program!.write(marshall({ type: CALL, serial, ...object, member, signature, body }))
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
    // Each property is a name with a variant, read as its type and a list with the one value. So a
    // label Quit with enabled false gives the texts 'Quit' and 'false', and readMenu shows (Quit).
    // A line without a label shows its type, and one without enabled counts as one that can be
    // chosen.
    return children.map(([, [[id, properties]]]) => {
      const values = Object.fromEntries(properties.map(([name, [, [value]]]) => [name, String(value)]))
      return { id, label: values['label'] ?? values['type'] ?? '', isOff: values['enabled'] === 'false' }
    })
  }
}

async function readLine(socket: Socket): Promise<string> {
  let line = ''
  while (!line.endsWith('\r\n')) {
    // Byte by byte, because binary messages may follow BEGIN at once. Whatever was read beyond the
    // line would be missing for unmarshalMessages.
    const byte = socket.read(1) as Buffer | null
    if (byte) line += byte.toString('latin1')
    else await once(socket, 'readable')
  }
  return line.trim()
}
