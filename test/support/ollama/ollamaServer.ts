import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { pipeline } from 'node:stream/promises'
import { text } from 'node:stream/consumers'
import { setTimeout as sleep } from 'node:timers/promises'
import { isRecord, parseJson } from '@loomdesk/engine-shared'
import { findInLibrary, nameModel, type PretendModel } from './library.ts'

/** A point at which the server can be made to say nothing. A download waits at 40 %. */
export type Moment = 'downloading' | 'verifying' | 'loading' | 'hasBlob' | 'receiving' | 'creating'

interface OllamaOptions {
  /** How many tokens it lets a model read. As the real one, 4,096 when absent. */
  contextWindow?: number
  /** Refuses requests without this key. */
  key?: string
  /** Milliseconds that a download takes, and the same for a model to be loaded. */
  downloadMs?: number
  loadMs?: number
  /** Says nothing of the window that a loaded model has, as older servers. */
  isOld?: boolean
}

interface OllamaNeeds extends OllamaOptions {
  port?: number
  /** The origin of the pretend model server that answers the chats. */
  chatsAt?: string
  models?: readonly PretendModel[]
}

interface Loaded {
  contextWindow: number
}

type Body = Record<string, unknown>

const STEPS = 20
const CHARACTERS_PER_TOKEN = 4

/**
 * Starts a pretend Ollama server on this machine. It stores none of what it downloads and is given, keeps its state over a
 * restart, and cuts a conversation that is longer than its window without a word.
 */
export async function startOllamaServer({ port = 0, chatsAt, models = [], ...given }: OllamaNeeds = {}) {
  let options: OllamaOptions = given
  const installed = new Map(models.map((model) => [model.name, model]))
  const loaded = new Map<string, Loaded>()
  /** How many steps of each unfinished download are done. */
  const parts = new Map<string, number>()
  const blobs = new Set<string>()
  const silences = new Map<Moment, Promise<void>>()
  let server: Server | undefined
  let openRequests = 0

  const requests: { method: string; path: string; body: Body }[] = []
  const chats: { model: string; tokens: number; wasCut: boolean }[] = []

  async function respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = 'GET', url: path = '/', headers } = request
    if (options.key && headers.authorization !== `Bearer ${options.key}`) {
      request.resume()
      return send(response, 401, { error: 'unauthorized' })
    }
    if (path.startsWith('/api/blobs/')) {
      requests.push({ method, path, body: {} })
      return takeBlob(request, response, path.slice('/api/blobs/'.length))
    }
    const parsed = parseJson(await text(request))
    const body: Body = isRecord(parsed) ? parsed : {}
    requests.push({ method, path, body })
    const typed = typeof body.model === 'string' ? body.model : ''
    const name = nameModel(typed)
    const model = installed.get(name)
    const missing = { error: `model '${typed}' not found` }

    switch (`${method} ${path}`) {
      case 'GET /api/version':
        return send(response, 200, { version: '0.14.2' })
      case 'GET /api/tags':
        return send(response, 200, { models: [...installed.values()].map(describe) })
      case 'GET /api/ps':
        return send(response, 200, { models: [...loaded].map(([one, state]) => describeLoaded(one, state)) })
      case 'POST /api/show':
        return model ? send(response, 200, describeWhole(model)) : send(response, 404, missing)
      case 'POST /api/generate':
        if (!model) return send(response, 404, missing)
        if (body.keep_alive === 0) loaded.delete(name)
        else await load(name)
        return send(response, 200, { model: body.model, response: '', done: true })
      case 'DELETE /api/delete':
        loaded.delete(name)
        return installed.delete(name) ? send(response, 200) : send(response, 404, missing)
      case 'POST /api/pull':
        return pull(typed, response)
      case 'POST /api/create':
        return create(name, body, response)
      case 'GET /v1/models':
        return send(response, 200, { data: [...installed.keys()].map((id) => ({ id })) })
      default:
        if (!path.startsWith('/v1/')) return send(response, 404, { error: 'not found' })
        return model ? chat(model, path, body, response) : send(response, 404, { error: { message: missing.error } })
    }
  }

  /** Loads a model with its usual window, even when another program has loaded it with a larger one. */
  async function load(name: string): Promise<void> {
    const { contextWindow = 4_096, loadMs = 0 } = options
    if (loaded.get(name)?.contextWindow === contextWindow || installed.get(name)?.remoteHost) return
    loaded.delete(name)
    const run = server
    await silences.get('loading')
    if (loadMs) await sleep(loadMs)
    // It may have been restarted meanwhile.
    if (run === server) loaded.set(name, { contextWindow })
  }

  async function pull(typed: string, response: ServerResponse): Promise<void> {
    const tell = (line: object) => void response.write(`${JSON.stringify(line)}\n`)
    response.writeHead(200, { 'content-type': 'application/x-ndjson' })
    tell({ status: 'pulling manifest' })
    const model = findInLibrary(typed)
    if (!model) {
      tell({ error: 'pull model manifest: file does not exist' })
      response.end()
      return
    }
    const name = nameModel(typed)
    const layers = [model.sizeBytes - 1_000, 1_000]
    while ((parts.get(name) ?? 0) < STEPS) {
      const done = parts.get(name) ?? 0
      const completed = (layers[0]! * done) / STEPS
      tell({ status: 'pulling 1234', digest: 'sha256:1234', total: layers[0], completed })
      if (done === STEPS * 0.4) await silences.get('downloading')
      await sleep((options.downloadMs ?? 0) / STEPS)
      // Whoever hangs up has cancelled it.
      if (response.destroyed) return
      parts.set(name, done + 1)
    }
    for (const [index, total] of layers.entries()) {
      tell({ status: 'pulling 1234', digest: `sha256:${1234 + index}`, total, completed: total })
    }
    tell({ status: 'verifying sha256 digest' })
    await silences.get('verifying')
    if (response.destroyed) return
    tell({ status: 'writing manifest' })
    parts.delete(name)
    installed.set(name, { ...model, name })
    tell({ status: 'success' })
    response.end()
  }

  async function takeBlob(request: IncomingMessage, response: ServerResponse, digest: string): Promise<void> {
    if (request.method === 'HEAD') {
      await silences.get('hasBlob')
      return send(response, blobs.has(digest) ? 200 : 404)
    }
    const hash = createHash('sha256')
    for await (const piece of request) hash.update(piece as Buffer)
    await silences.get('receiving')
    if (response.destroyed) return undefined
    if (`sha256:${hash.digest('hex')}` !== digest) return send(response, 400, { error: 'digest mismatch' })
    blobs.add(digest)
    return send(response, 201)
  }

  async function create(name: string, { files }: Body, response: ServerResponse): Promise<void> {
    const [digest] = isRecord(files) ? Object.values(files) : []
    if (!blobs.has(String(digest))) return send(response, 400, { error: 'blob not found' })
    await silences.get('creating')
    if (response.destroyed) return undefined
    installed.set(name, { name, sizeBytes: 1_000, contextLength: 8_192, capabilities: ['completion'] })
    response.writeHead(200, { 'content-type': 'application/x-ndjson' })
    response.end('{"status":"parsing GGUF"}\n{"status":"success"}\n')
    return undefined
  }

  async function chat(model: PretendModel, path: string, body: Body, response: ServerResponse): Promise<void> {
    if (body.tools && !model.capabilities?.includes('tools')) {
      return send(response, 400, { error: { message: `${model.name} does not support tools` } })
    }
    if (!chatsAt) return send(response, 500, { error: { message: 'This server has nobody who answers.' } })
    await load(model.name)
    const tokens = countTokens(body)
    const { contextWindow = 4_096 } = options
    const wasCut = !model.remoteHost && tokens > contextWindow
    chats.push({ model: model.name, tokens, wasCut })
    const gone = new AbortController()
    response.once('close', () => gone.abort())
    // Servers of other makers refuse this field, which Ollama understands.
    const { reasoning: _, ...known } = wasCut ? cut(body, contextWindow) : body
    const answer = await fetch(`${chatsAt}${path}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(known),
      signal: gone.signal,
    })
    response.writeHead(answer.status, { 'content-type': answer.headers.get('content-type') ?? 'text/plain' })
    if (answer.body) await pipeline(answer.body, response)
    return undefined
  }

  function describeLoaded(name: string, { contextWindow }: Loaded) {
    const model = installed.get(name)
    const expires = new Date(Date.now() + 5 * 60_000).toISOString()
    const size = model?.sizeBytes ?? 0
    const window = options.isOld ? {} : { context_length: contextWindow }
    return { name, model: name, size, size_vram: size, expires_at: expires, ...window }
  }

  async function listen(): Promise<void> {
    const next = createServer((request, response) => {
      // After a restart, nobody is to find a connection of the earlier run.
      response.shouldKeepAlive = false
      openRequests += 1
      response.once('close', () => (openRequests -= 1))
      // A client that hangs up is a part of many tests.
      respond(request, response).catch(() => response.destroy())
    })
    next.listen(port, '127.0.0.1')
    await once(next, 'listening')
    ;({ port } = next.address() as AddressInfo)
    server = next
  }

  async function stop(): Promise<void> {
    if (!server) return
    const closed = once(server, 'close')
    server.close()
    server.closeAllConnections()
    server = undefined
    loaded.clear()
    await closed
  }

  await listen()
  return {
    origin: `http://127.0.0.1:${port}`,
    /** The address that people enter for a provider. */
    url: `http://127.0.0.1:${port}/v1`,
    /** All requests but those that were refused for their key, oldest first. */
    requests,
    /** The conversations that models have read, with their length. */
    chats,
    installed,
    /** How many requests are being answered. Somebody who has hung up no longer counts. */
    countOpenRequests: () => openRequests,
    /** Says nothing at this moment until the answered function is called. */
    hold(moment: Moment): () => void {
      const { promise, resolve } = Promise.withResolvers<void>()
      silences.set(moment, promise)
      return () => {
        silences.delete(moment)
        resolve()
      }
    },
    stop,
    /** Begins anew at the same address, with these options in place of the earlier ones. */
    async restart(changed: OllamaOptions = {}): Promise<void> {
      await stop()
      options = { ...options, ...changed }
      await listen()
    },
  }
}

function send(response: ServerResponse, status: number, body?: object): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(body && JSON.stringify(body))
}

function describe({ name, sizeBytes, remoteHost, ...model }: PretendModel) {
  const details = {
    family: name.split(/[:\d.]/)[0],
    parameter_size: model.parameterSize,
    quantization_level: model.quantization ?? 'Q4_K_M',
    context_length: model.contextLength,
  }
  const remote = remoteHost && { remote_host: remoteHost, remote_model: name }
  return { name, model: name, size: sizeBytes, modified_at: '2027-01-02T10:00:00Z', details, ...remote }
}

function describeWhole(model: PretendModel) {
  const { details } = describe(model)
  const { capabilities = ['completion'], contextLength } = model
  return {
    details,
    capabilities,
    model_info: { 'general.architecture': 'pretend', 'pretend.context_length': contextLength },
  }
}

function countTokens(body: Body): number {
  return Math.ceil(JSON.stringify(body).length / CHARACTERS_PER_TOKEN)
}

/** Leaves out the oldest messages until the rest fits, or only one is left. */
function cut(body: Body, contextWindow: number): Body {
  const all = Array.isArray(body.messages) ? body.messages.filter(isRecord) : []
  const rules = all.filter(({ role }) => role === 'system')
  const messages = all.filter(({ role }) => role !== 'system')
  const join = () => ({ ...body, messages: [...rules, ...messages] })
  while (messages.length > 1 && (countTokens(join()) > contextWindow || messages[0]?.role !== 'user')) messages.shift()
  return join()
}
