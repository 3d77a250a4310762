import { readFile, stat } from 'node:fs/promises'
import type { IncomingMessage, Server, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { extname, join, resolve, sep } from 'node:path'
import type { Duplex } from 'node:stream'
import { pageHost, pageOrigin } from './address.ts'

// An import statement would load `fetch` and all that belongs to it, and the browser waits for this module.
const { createServer, request: requestFrom } = process.getBuiltinModule('node:http')

/** What the window shows: the built page, or a development server that builds it on demand. */
export interface ServedPage {
  source: { folder: string } | { devServer: string }
  icon: string | undefined
  /** Takes over the connection of the page's bridge. Answers false for any other. */
  acceptBridge(request: IncomingMessage, socket: Duplex, head: Buffer): boolean
}

const contentTypes: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.webmanifest': 'application/manifest+json; charset=utf-8',
  '.webp': 'image/webp',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
}

/**
 * Everything comes from the page's own address; data addresses serve images, fonts and frames. The sandbox has no
 * `allow-popups`: the browser reports the wish for a new window, in frames too, and opens none.
 */
function contentSecurity(isDevelopment: boolean): string {
  // A development server puts scripts of its own into the page.
  const scripts = isDevelopment ? "'self' 'unsafe-inline'" : "'self'"
  return [
    "default-src 'self'",
    `script-src ${scripts}`,
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data:",
    "font-src 'self' data:",
    "frame-src 'self' data:",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    'sandbox allow-scripts allow-same-origin allow-forms allow-modals allow-downloads',
  ].join('; ')
}

/**
 * The window's whole network: its web proxy, on loopback. It serves the page and the bridge's connection on the page's own
 * address and refuses every other.
 */
export class PageServer {
  readonly #server: Server
  readonly #documents = new Map<string, { content: string | Uint8Array; type: string }>()
  #page = Promise.withResolvers<ServedPage>()

  static async start(): Promise<PageServer> {
    const server = new PageServer()
    await new Promise<void>((resolve, reject) => {
      server.#server.once('error', reject).listen(0, '127.0.0.1', resolve)
    })
    return server
  }

  private constructor() {
    this.#server = createServer((request, response) => {
      this.#answer(request, response).catch((error: Error) => refuse(response, 502, error.message))
    })
    this.#server.on('connect', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
      socket.on('error', () => {})
      if (request.url !== `${pageHost}:80`) {
        socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')
        return
      }
      // The tunnel leads back here. It carries the page's sockets.
      socket.write('HTTP/1.1 200 OK\r\n\r\n')
      this.#server.emit('connection', socket)
      if (head.length > 0) socket.unshift(head)
    })
    this.#server.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
      socket.on('error', () => {})
      this.#upgrade(request, socket, head).catch(() => socket.destroy())
    })
  }

  get port(): number {
    return (this.#server.address() as AddressInfo).port
  }

  /** The window may ask for its page before there is one: it gets its answer then, and not before its bridge is in place. */
  show(page: ServedPage): void {
    this.#page.resolve(page)
  }

  /** Lets the next window wait again. */
  withdraw(): void {
    this.#page = Promise.withResolvers()
  }

  /** Serves a document of the shell's own. Answers a function that ends it. */
  serveDocument(path: string, html: string): () => void {
    return this.#serve(path, { content: html, type: 'text/html; charset=utf-8' })
  }

  /** Serves a file that the page is to download. Answers a function that ends it. */
  serveFile(path: string, content: Uint8Array): () => void {
    return this.#serve(path, { content, type: 'application/octet-stream' })
  }

  #serve(path: string, document: { content: string | Uint8Array; type: string }): () => void {
    this.#documents.set(path, document)
    return () => void this.#documents.delete(path)
  }

  close(): void {
    this.#server.close()
    this.#server.closeAllConnections()
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = URL.parse(request.url ?? '', pageOrigin)
    if (url?.host !== pageHost || request.headers.host !== pageHost) return refuse(response, 403)
    const document = this.#documents.get(url.pathname)
    if (document !== undefined) {
      const { content, type } = document
      const headers = { 'content-type': type, 'cache-control': 'no-store', 'x-content-type-options': 'nosniff' }
      response.writeHead(200, headers).end(content)
      return undefined
    }
    const { source, icon } = await this.#page.promise
    // The browser gives this icon to the window.
    if (url.pathname === '/favicon.ico') return icon ? sendFile(request, response, icon) : refuse(response, 404)
    if ('devServer' in source) return forward(request, response, url, source.devServer)
    if (request.method !== 'GET') return refuse(response, 405)
    const file = fileBelow(resolve(source.folder), url.pathname)
    return file === undefined
      ? refuse(response, 404)
      : sendFile(request, response, file, url.pathname.startsWith('/assets/'))
  }

  async #upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    if (request.headers.host !== pageHost || request.headers.origin !== pageOrigin) throw new Error('Not the page.')
    const { source, acceptBridge } = await this.#page.promise
    if (acceptBridge(request, socket, head)) return
    if (!('devServer' in source)) throw new Error('Not the bridge.')
    forwardSocket(request, socket, head, new URL(request.url ?? '', pageOrigin), source.devServer)
  }
}

function refuse(response: ServerResponse, status: number, reason = ''): void {
  if (response.headersSent) response.destroy()
  else response.writeHead(status).end(reason)
}

/** The file that an address names, when it lies in the folder. */
function fileBelow(folder: string, pathname: string): string | undefined {
  try {
    const path = decodeURIComponent(pathname)
    const file = join(folder, path.endsWith('/') ? `${path}index.html` : path)
    // A colon would lead to a device or a hidden part of a file on Windows.
    return file.startsWith(folder + sep) && !/[\0:]/.test(path) ? file : undefined
  } catch {
    return undefined
  }
}

async function sendFile(
  request: IncomingMessage,
  response: ServerResponse,
  file: string,
  isNamedByContent = false,
): Promise<void> {
  const found = await stat(file).catch(() => undefined)
  if (!found?.isFile()) return refuse(response, 404)
  // The browser keeps every file. It forgets the compiled form of a script as soon as it has asked whether that is still the
  // same, so it must not ask for those that never change.
  const etag = `"${found.mtimeMs.toString(36)}-${found.size.toString(36)}"`
  const caching = isNamedByContent ? 'max-age=31536000, immutable' : 'no-cache'
  const headers = { etag, 'cache-control': caching, 'content-security-policy': contentSecurity(false) }
  if (request.headers['if-none-match'] === etag) {
    response.writeHead(304, headers).end()
    return undefined
  }
  const content = await readFile(file)
  response.writeHead(200, {
    ...headers,
    'content-type': contentTypes[extname(file).toLowerCase()] ?? 'application/octet-stream',
    'content-length': content.length,
    'x-content-type-options': 'nosniff',
  })
  response.end(content)
  return undefined
}

/**
 * Answers the address on the development server. Only path and query come from the request: whatever it holds, no other
 * server is asked.
 */
function onDevServer(devServer: string, { pathname, search }: URL): URL {
  return Object.assign(new URL(devServer), { pathname, search })
}

function forward(request: IncomingMessage, response: ServerResponse, url: URL, devServer: string): void {
  const { method, headers } = request
  const forwarded = requestFrom(onDevServer(devServer, url), { method, headers }, (answer) => {
    response.writeHead(answer.statusCode ?? 502, {
      ...answer.headers,
      'content-security-policy': contentSecurity(true),
    })
    answer.pipe(response)
  })
  forwarded.on('error', (error) => refuse(response, 502, `The development server does not answer: ${error.message}`))
  request.pipe(forwarded)
}

/** Lets the page hear from the development server when it must reload. */
function forwardSocket(request: IncomingMessage, socket: Duplex, head: Buffer, url: URL, devServer: string): void {
  const forwarded = requestFrom(onDevServer(devServer, url), { headers: request.headers })
  forwarded.on('error', () => socket.destroy())
  forwarded.on('response', () => socket.destroy())
  forwarded.on('upgrade', (answer, server, serverHead) => {
    const names = answer.rawHeaders.filter((_, index) => index % 2 === 0)
    const lines = names.map((name, index) => `${name}: ${answer.rawHeaders[index * 2 + 1]}\r\n`)
    socket.write(`HTTP/1.1 101 Switching Protocols\r\n${lines.join('')}\r\n`)
    socket.write(serverHead)
    server.write(head)
    server.on('error', () => socket.destroy()).on('close', () => socket.destroy())
    socket.on('close', () => server.destroy())
    server.pipe(socket).pipe(server)
  })
  forwarded.end()
}
