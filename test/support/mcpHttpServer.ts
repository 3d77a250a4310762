/*
 * Plays an OAuth authorization server and the MCP endpoint behind it on one loopback port. A POST
 * without the token gets a 401 that names the metadata; from there a client registers, is
 * redirected by `/authorize`, fetches the token and posts again. The caller shares two objects
 * with the handler: `access`, which it may change between requests, and `authorizations`, which
 * collects the header of each POST that reaches the last branch.
 */
import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json, text } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'

const TOKEN = 'the-token'

/** An MCP server on this machine with one tool, "echo". It wants a sign-in, and whoever opens its page has signed in, or was refused. */
export async function startMcpHttpServer() {
  const access = { isRefused: false }
  const authorizations: (string | undefined)[] = []
  const server = createServer(async (request, response) => {
    // `address` is assigned further down, once the port is known, and is read here only when a
    // request comes in.
    const { pathname, searchParams } = new URL(request.url ?? '/', address)
    const answer = (body: object, status = 200, headers = {}) =>
      response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(body))
    // A prefix, because clients may append the path of the resource, as in
    // `/.well-known/oauth-protected-resource/mcp`.
    if (pathname.startsWith('/.well-known/oauth-protected-resource')) {
      answer({ resource: `${address}/mcp`, authorization_servers: [address] })
    } else if (pathname === '/.well-known/oauth-authorization-server') {
      answer({
        issuer: address,
        authorization_endpoint: `${address}/authorize`,
        token_endpoint: `${address}/token`,
        registration_endpoint: `${address}/register`,
        response_types_supported: ['code'],
        code_challenge_methods_supported: ['S256'],
      })
    } else if (pathname === '/register') {
      // The client gets its own registration back, with the fixed id and secret last so that they
      // win.
      answer({ ...((await json(request)) as object), client_id: 'client', client_secret: 'client-secret' }, 201)
    } else if (pathname === '/authorize') {
      const state = searchParams.get('state')
      const outcome = access.isRefused ? 'error=access_denied' : 'code=ok'
      response.writeHead(302, { location: `${searchParams.get('redirect_uri')}?${outcome}&state=${state}` }).end()
    } else if (pathname === '/token') {
      await text(request)
      answer({ access_token: TOKEN, token_type: 'bearer' })
    } else if (request.method !== 'POST') {
      response.writeHead(405).end()
    } else {
      const { authorization } = request.headers
      // A request without the header leaves `undefined` in the list.
      authorizations.push(authorization)
      if (authorization === `Bearer ${TOKEN}`) answer(await call(request), 200)
      else {
        const metadata = `${address}/.well-known/oauth-protected-resource`
        answer({}, 401, { 'www-authenticate': `Bearer resource_metadata="${metadata}"` })
      }
    }
  })
  // Port 0 lets the system choose a free one.
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  onTestFinished(() => {
    // Connections that are kept alive would otherwise hold up the closing.
    server.closeAllConnections()
    server.close()
  })
  return { url: `${address}/mcp`, authorizations, access }
}

/**
 * Answers one JSON-RPC message. A method that is not in the table gets an empty result, and a
 * missing `id` drops out when the answer is serialized.
 */
async function call(request: IncomingMessage): Promise<object> {
  const { id, method, params } = (await json(request)) as {
    id?: number
    method: string
    params?: { arguments: object }
  }
  const results: Record<string, object> = {
    initialize: {
      protocolVersion: '2025-06-18',
      capabilities: { tools: {} },
      serverInfo: { name: 'pretend', version: '1' },
    },
    'tools/list': { tools: [{ name: 'echo', inputSchema: { type: 'object' } }] },
    'tools/call': { content: [{ type: 'text', text: JSON.stringify(params?.arguments) }] },
  }
  return { jsonrpc: '2.0', id, result: results[method] ?? {} }
}
