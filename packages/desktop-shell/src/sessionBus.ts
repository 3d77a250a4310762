import { connect as connectSocket } from 'node:net'
import type { EventEmitter } from 'node:events'
import * as dbus from '@homebridge/dbus-native'

/** A value with its type in the signs of D-Bus: `['s', 'a text']`. */
export type Typed = readonly [type: string, value: unknown]

/** What this process offers to others under one path. */
export interface BusObject {
  readonly properties?: () => Readonly<Record<string, Typed>>
  /** Each gets the call's arguments and answers the type of its answer, then the values. */
  readonly methods?: Readonly<
    Record<string, (...values: never[]) => readonly [type: string, ...values: unknown[]] | void>
  >
}

interface Address {
  destination: string
  path: string
  interface: string
}

interface Message extends Partial<Address> {
  type: number
  serial?: number
  flags?: number
  replySerial?: number
  sender?: string
  member?: string
  errorName?: string
  signature?: string
  body?: unknown[]
}

interface Connection extends EventEmitter<{ message: [Message]; error: [Error]; connect: [] }> {
  message(message: Message): void
}

// The package's own types leave it out.
const { createConnection } = dbus as unknown as { createConnection(options: object): Connection }

const [CALL, ANSWER, FAILURE, SIGNAL] = [1, 2, 3, 4]
const NO_ANSWER_EXPECTED = 1
const DAEMON = { destination: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus' }

/** Programs of a desktop answer at once. One that hangs must not hold the application up. */
const answersWithinMs = 5000

/** A connection with the bus that the programs of a Linux desktop share. */
export class SessionBus {
  /** Resolves when the bus is gone. */
  readonly ended: Promise<void>
  readonly #connection: Connection
  readonly #objects = new Map<string, BusObject>()
  readonly #calls = new Map<number, PromiseWithResolvers<unknown[]>>()
  readonly #listeners = new Map<string, (...values: never[]) => void>()
  readonly #end: () => void
  #hasEnded = false
  #serial = 0
  #name = ''

  /** Fails where there is no bus. */
  static async connect(): Promise<SessionBus> {
    const bus = new SessionBus(findSocket())
    try {
      const [name] = await bus.call(DAEMON, 'Hello')
      bus.#name = name as string
      return bus
    } catch (error) {
      bus.close()
      throw error
    }
  }

  private constructor(path: string) {
    const stream = connectSocket(path)
    const { promise, resolve } = Promise.withResolvers<void>()
    this.ended = promise
    this.#end = () => void stream.destroy()
    stream.on('close', () => {
      this.#hasEnded = true
      for (const { reject } of this.#calls.values()) reject(new Error('The session bus has closed the connection.'))
      resolve()
    })
    this.#connection = createConnection({ stream, authMethods: ['EXTERNAL'] })
    // Unheard, it would end the application. What ends the connection is told by the stream.
    this.#connection.on('error', () => stream.destroy())
    this.#connection.on('message', (message) => this.#receive(message))
  }

  /** The name by which other programs reach this process. */
  get name(): string {
    return this.#name
  }

  async call(address: Address, member: string, types = '', ...values: unknown[]): Promise<unknown[]> {
    if (this.#hasEnded) throw new Error('The session bus is gone.')
    const answer = Promise.withResolvers<unknown[]>()
    const serial = this.#send({ type: CALL, ...address, member, ...bodyOf(types, values) })
    this.#calls.set(serial, answer)
    const fail = () => answer.reject(new Error(`${address.destination} does not answer.`))
    const patience = setTimeout(fail, answersWithinMs)
    try {
      return await answer.promise
    } finally {
      clearTimeout(patience)
      this.#calls.delete(serial)
    }
  }

  async readProperty(address: Address, name: string): Promise<unknown> {
    const properties = { ...address, interface: 'org.freedesktop.DBus.Properties' }
    const [variant] = (await this.call(properties, 'Get', 'ss', address.interface, name)) as [[unknown, unknown[]]]
    return variant[1][0]
  }

  /** Calls back with what the signals of others carry, one listener a signal. */
  async listen(source: string, member: string, listener: (...values: never[]) => void): Promise<void> {
    this.#listeners.set(`${source}.${member}`, listener)
    await this.call(DAEMON, 'AddMatch', 's', `type='signal',interface='${source}',member='${member}'`)
  }

  emit(path: string, source: string, member: string, types = '', ...values: unknown[]): void {
    this.#send({ type: SIGNAL, path, interface: source, member, ...bodyOf(types, values) })
  }

  offer(path: string, name: string, object: BusObject): void {
    this.#objects.set(`${path} ${name}`, object)
  }

  close(): void {
    this.#end()
  }

  #send(message: Message): number {
    const serial = ++this.#serial
    if (!this.#hasEnded) this.#connection.message({ ...message, serial })
    return serial
  }

  #receive(message: Message): void {
    const { type, body = [] } = message
    if (type === SIGNAL) {
      const listener = this.#listeners.get(`${message.interface}.${message.member}`)
      // It may be about an answer that came just before, which whoever waits for it has not seen yet.
      setImmediate(() => listener?.(...(body as never[])))
    } else if (type === ANSWER) this.#calls.get(message.replySerial!)?.resolve(body)
    else if (type === FAILURE) {
      this.#calls.get(message.replySerial!)?.reject(new Error(`${message.errorName}: ${body.join(' ')}`))
    } else if (type === CALL) this.#answer(message)
  }

  #answer({ serial, sender, flags = 0, ...call }: Message): void {
    const reply = (answer: Message) => {
      if (!(flags & NO_ANSWER_EXPECTED)) this.#send({ ...answer, replySerial: serial, destination: sender })
    }
    try {
      const [types = '', ...values] = this.#run(call) ?? []
      reply({ type: ANSWER, ...bodyOf(types, values) })
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error)
      reply({ type: FAILURE, errorName: 'org.freedesktop.DBus.Error.Failed', ...bodyOf('s', [reason]) })
    }
  }

  #run({ path, interface: name, member = '', body = [] }: Message): readonly [string, ...unknown[]] | void {
    if (name === 'org.freedesktop.DBus.Properties') {
      const properties = this.#objects.get(`${path} ${String(body[0])}`)?.properties?.() ?? {}
      if (member === 'GetAll') return ['a{sv}', Object.entries(properties)]
      const property = Object.hasOwn(properties, String(body[1])) && properties[String(body[1])]
      if (member === 'Get' && property) return ['v', property]
    }
    const methods = this.#objects.get(`${path} ${name}`)?.methods ?? {}
    if (!Object.hasOwn(methods, member)) throw new Error(`There is no ${name}.${member} at ${path}.`)
    return methods[member]!(...(body as never[]))
  }
}

function bodyOf(signature: string, body: unknown[]): Pick<Message, 'signature' | 'body'> {
  return signature ? { signature, body } : {}
}

function findSocket(): string {
  const { DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR } = process.env
  const addresses = DBUS_SESSION_BUS_ADDRESS ?? (XDG_RUNTIME_DIR ? `unix:path=${XDG_RUNTIME_DIR}/bus` : '')
  for (const address of addresses.split(';')) {
    const [, kind, path] = /^unix:(?:.*,)?(path|abstract)=([^,]+)/.exec(address) ?? []
    if (path !== undefined) return (kind === 'abstract' ? '\0' : '') + decodeURIComponent(path)
  }
  throw new Error('There is no session bus.')
}
