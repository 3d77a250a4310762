// An MCP server for tests, which does on demand what real ones do when something goes wrong. It speaks over its input and
// output, and writes into the file that its first argument names what it is asked to do.

import { appendFileSync } from 'node:fs'
import { createInterface } from 'node:readline'

const [log = '', quirk] = process.argv.slice(2)
const isFramed = quirk === 'framed'
const frame = (json: string) => `Content-Length: ${Buffer.byteLength(json)}\r\n\r\n${json}`

function send(message: object): void {
  const json = JSON.stringify({ jsonrpc: '2.0', ...message })
  process.stdout.write(isFramed ? frame(json) : `${json}\n`)
}

const text = (value: string) => ({ content: [{ type: 'text', text: value }] })

const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

const tools: Record<string, (input: { text?: string; size?: number }) => object | Promise<object>> = {
  echo: ({ text: value = '' }) => text(value),
  pick: () => ({ ...text('Invalid input: [{"path":["text"],"message":"Required"}]'), isError: true }),
  refuse: () => ({ ...text('Access denied'), isError: true }),
  picture: () => ({ content: [{ type: 'image', data: PIXEL, mimeType: 'image/png' }] }),
  many: ({ size = 0 }) =>
    text(Array.from({ length: size / 10 }, (_, index) => String(index).padStart(9, '0')).join(' ')),
  wait: () => new Promise(() => {}),
  crash() {
    console.error('Out of cheese')
    process.exit(3)
  },
  /** Sends a request of its own with the number of the call that it works on. */
  async ping() {
    send({ id: lastId, method: 'ping' })
    await new Promise((resolve) => setTimeout(resolve, 50))
    return text('after the ping')
  },
}

let lastId: unknown

if (quirk === 'chatty') console.log('{ port: 3000 }\nListening')
if (isFramed) {
  const header = /Content-Length: \d+\r\n\r\n/
  process.stdin.on('data', (chunk) => String(chunk).split(header).filter(Boolean).forEach(receive))
} else createInterface({ input: process.stdin }).on('line', receive)

async function receive(json: string): Promise<void> {
  // A framed message has no line feed at its end.
  if (isFramed && json.endsWith('\n')) {
    send({ error: { code: -32700, message: 'Parse error' } })
    return
  }
  const { id, method, params } = JSON.parse(json)
  appendFileSync(log, `${params?.name ?? method}\n`)
  if (id === undefined || !method || quirk === 'silent') return
  lastId = id
  if (params?.name === 'mumble') {
    send({ id, error: { code: -32000, message: '' } })
    return
  }
  send({ id, result: await answer(method, params) })
}

async function answer(method: string, params: { name: string; arguments: object; cursor?: string }): Promise<object> {
  if (method === 'initialize') {
    if (quirk === 'terse') return {}
    const serverInfo = { name: 'pretend', version: '1' }
    return { protocolVersion: '2025-06-18', capabilities: { tools: {} }, serverInfo }
  }
  if (method === 'tools/call') return tools[params.name]?.(params.arguments) ?? {}
  if (method === 'resources/read') return new Promise(() => {})
  const names = Object.keys(tools)
  const page = params?.cursor ? names.slice(3) : names.slice(0, 3)
  const listed = page.map((name) => ({ name, description: `Does "${name}".`, inputSchema: { type: 'object' } }))
  const unusable = { name: 'text', inputSchema: { type: 'string' } }
  return { tools: [...listed, unusable], ...(!params?.cursor && { nextCursor: '2' }) }
}
