/*
 * Holds a socket open for each monitor and queues its messages as lines until the next reading.
 * The cursor counts the characters handed out, not a place at the server. The handlers never
 * throw: they leave an error in the connection, and `read` throws it once no text is left.
 */
import { webLookup } from '@loomdesk/engine-core/web'
import { WebSocket } from 'ws'
import type { Reading, ReadMonitor } from './readOn.ts'
import { SourceUnavailableError } from './sourceUnavailableError.ts'

const HANDSHAKE_MS = 10_000

/** What is kept of one message. */
const MAX_CHUNK_CHARS = 64 * 1024

/** What may wait to be judged. */
const MAX_QUEUED_CHARS = 16 * 1024 * 1024

interface Connection {
  /** Missing while there is none. The next reading connects again. */
  socket?: WebSocket
  /** What has arrived since `start`, a line for each message. */
  text: string
  start: number
  error?: Error
}

/** Collects what arrives between two readings. */
export class MonitorWebsocketReader {
  readonly #connections = new Map<string, Connection>()

  read({ monitorId, cursor }: ReadMonitor, url: string): Reading {
    const connection = this.#connections.get(monitorId) ?? { text: '', start: cursor }
    this.#connections.set(monitorId, connection)
    // Only a cursor that has moved on drops text. After 'get ready\n' was answered with cursor 10,
    // a reading at 10 drops it, while one still at 0 gets it again with what came later.
    connection.text = connection.text.slice(cursor - connection.start)
    connection.start = cursor
    const { text, error } = connection
    if (text === '' && error) {
      connection.error = undefined
      throw error
    }
    connection.socket ??= connect(connection, url)
    return { text, cursor: cursor + text.length }
  }

  release(monitorId: string): void {
    const connection = this.#connections.get(monitorId)
    this.#connections.delete(monitorId)
    connection?.socket?.terminate()
  }
}

function connect(connection: Connection, url: string): WebSocket {
  const socket = new WebSocket(url, { handshakeTimeout: HANDSHAKE_MS, lookup: webLookup(new URL(url)) })
  const fail = (message: string) => {
    // The first error stays, so the HTTP status below outlives the error that `terminate` causes
    // during a handshake.
    connection.error ??= new SourceUnavailableError(message)
  }
  socket.on('message', (data) => {
    const message = (data as Buffer).toString().slice(0, MAX_CHUNK_CHARS)
    connection.text += message.endsWith('\n') ? message : `${message}\n`
    if (connection.text.length <= MAX_QUEUED_CHARS) return
    connection.text = ''
    // Not a `SourceUnavailableError`, so the service ends the monitor instead of trying again.
    connection.error = new Error('Monitor WebSocket queue exceeded its safety limit')
    socket.terminate()
  })
  socket.on('error', ({ message }) => fail(`Monitor WebSocket error: ${message}`))
  socket.on('unexpected-response', (_request, { statusCode }) => {
    fail(`Monitor WebSocket handshake returned HTTP ${statusCode}`)
    socket.terminate()
  })
  socket.on('close', () => (connection.socket = undefined))
  return socket
}
