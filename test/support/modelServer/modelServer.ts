import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { isRecord } from '@loomdesk/engine-shared'
import { AnswerStream, type PromptUsage, refuse } from './answerStream.ts'
import { type JsonObject, type ModelApi, parseInput } from './api.ts'
import { chatCompletions } from './chatCompletions.ts'
import { chatGptPlan, PLAN_PATH, planPages, readAccount } from './chatGptPlan.ts'
import { checkToolResults, findScript, RequestFault, type Turn } from './conversation.ts'
import { generateContent } from './generateContent.ts'
import { messages } from './messages.ts'
import { PromptCache } from './promptCache.ts'
import { checkPublishedRules } from './publishedRules.ts'
import { responses } from './responses.ts'
import { answersAt, type AnswerPart, partsOf, type Script, type Scripts } from './script.ts'

const APIS: Record<string, ModelApi> = {
  '/v1/chat/completions': chatCompletions,
  '/v1/responses': responses,
  [PLAN_PATH]: chatGptPlan,
  '/v1/messages': messages,
  '/v1beta/generateContent': generateContent,
}

const MODELS = ['pretend-large', 'pretend-small']

/** A request as it arrived. */
export interface ModelRequest {
  method: string
  path: string
  headers: IncomingHttpHeaders
  /** Empty for a request without JSON. */
  body: JsonObject
  /** The conversation, the same for every kind of API. */
  turns: readonly Turn[]
  /** Set where a plan pays for the request. */
  account?: string
  /** Whether the whole response was sent, or the connection broke before, by the script or by the client. */
  ended: Promise<'whole' | 'broken'>
}

export interface ModelServer extends AsyncDisposable {
  /** The address with "/v1", as most clients want it. */
  url: string
  /** The address without a path. */
  origin: string
  /** The requests since the script was chosen, also those for the list of models, but none for titles. */
  requests: ModelRequest[]
  /** The requests for titles of conversations. They come at any time, and would hide an agent's last one. */
  titleRequests: ModelRequest[]
  /**
   * Chooses what the model says from now on. A single script is played by every conversation; of several, the message
   * of the user names the one to play.
   */
  play(scripts: Script | Scripts): void
  close(): Promise<void>
}

interface ModelServerOptions {
  port?: number
  /** Milliseconds between the pieces of an answer. */
  pace?: number
  /** Refuses all that the hosted APIs refuse, and counts what their prompt cache would know. */
  strict?: boolean
  /** How many tokens fit into every model, prompt and answer together. No limit when absent. */
  contextWindow?: number
  /** 4 when absent, as in prose. */
  charactersPerToken?: number
  /** Refuses requests with other keys. All are taken when absent. */
  acceptsKey?(key: string): boolean
  /** Names conversations. Without it, they are called like the first sentence in them. */
  nameConversation?(request: ModelRequest): readonly AnswerPart[]
}

/**
 * Starts a pretend model provider on this machine. It speaks the APIs of OpenAI-compatible endpoints, of OpenAI, of
 * Anthropic and of Google, takes any key, and refuses broken conversations as the real ones do.
 */
export async function startModelServer(options: ModelServerOptions = {}): Promise<ModelServer> {
  const promptCache = new PromptCache()
  const requests: ModelRequest[] = []
  const titleRequests: ModelRequest[] = []
  const attempts = new Map<string, number>()
  let scripts: Script | Scripts = []

  // An idle connection stays open, or the next request of a busy client could just miss its end.
  const server = createServer({ keepAliveTimeout: 0 }, (incoming, response) => {
    // A client that hangs up is a part of many scripts.
    respond(incoming, response).catch((error: Error) => response.destroy(error))
  })

  async function respond(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const request = await readRequest(incoming, response)
    const list = asksForTitle(request) ? titleRequests : requests
    list.push(request)
    const api = APIS[request.path]
    const { authorization = '' } = request.headers
    if (options.acceptsKey?.(authorization.replace('Bearer ', '')) === false) {
      refuse(response, api ?? chatCompletions, 401, 'The key has ended.')
    } else if (request.path === '/v1/models') {
      listModels(response)
    } else if (request.path === '/v1beta/models') {
      listGoogleModels(response)
    } else if (request.path in planPages) {
      response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(planPages[request.path]?.()))
    } else if (!api) {
      refuse(response, chatCompletions, 404, `There is nothing at ${request.path}.`)
    } else {
      await answer(api, request, response)
    }
  }

  async function answer(api: ModelApi, request: ModelRequest, response: ServerResponse): Promise<void> {
    try {
      if (options.strict) checkPublishedRules(request.path, request.body)
      request.account = readAccount(request)
      request.turns = api.readTurns(request.body, request.account)
      checkToolResults(request.turns)
      if (!request.body.stream) throw new RequestFault('This server only streams: send "stream": true.')
      const promptUsage = countPrompt(request.body)
      checkWindow(request.body, promptUsage.input)
      const parts = nextParts(request)
      await new AnswerStream({ api, request, response, promptUsage, pace: options.pace ?? 0 }).play(parts)
    } catch (error) {
      if (!(error instanceof RequestFault)) throw error
      refuse(response, api, 400, error.message)
    }
  }

  function countPrompt(body: JsonObject): PromptUsage {
    const toTokens = (characters: number) => Math.ceil(characters / (options.charactersPerToken ?? 4))
    const { read, written } = options.strict ? promptCache.take(body) : { read: 0, written: 0 }
    return { input: toTokens(JSON.stringify(body).length), cacheRead: toTokens(read), cacheWrite: toTokens(written) }
  }

  function checkWindow(body: JsonObject, input: number): void {
    const { contextWindow = Infinity } = options
    const output = Number(body.max_tokens ?? body.max_output_tokens ?? 0)
    if (input + output <= contextWindow) return
    throw new RequestFault(
      `input length and \`max_tokens\` exceed context limit: ${input} + ${output} > ${contextWindow}`,
    )
  }

  function nextParts(request: ModelRequest): readonly AnswerPart[] {
    if (asksForTitle(request)) return (options.nameConversation ?? nameAfterFirstSentence)(request)
    const { script = [], given } = findScript(scripts, request.turns)
    const { failures, answer } = answersAt(script, given)
    const conversation = JSON.stringify(request.turns)
    const attempt = attempts.get(conversation) ?? 0
    // After the answer the count starts again, so that a repeated conversation sees the same failures.
    if (attempt < failures.length) attempts.set(conversation, attempt + 1)
    else attempts.delete(conversation)
    const next = failures[attempt] ?? answer ?? failures.at(-1)
    if (next === undefined) throw new RequestFault('The script has no further answer.')
    return partsOf(next, request)
  }

  server.listen(options.port ?? 0, '127.0.0.1')
  await once(server, 'listening')
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  async function close(): Promise<void> {
    const closed = once(server, 'close')
    server.close()
    server.closeAllConnections()
    await closed
  }

  return {
    origin,
    url: `${origin}/v1`,
    requests,
    titleRequests,
    play(next) {
      scripts = next
      requests.length = 0
      titleRequests.length = 0
      attempts.clear()
    },
    close,
    [Symbol.asyncDispose]: close,
  }
}

/** The application has every first message named. That is no part of the conversation, and of no script. */
function asksForTitle({ body }: ModelRequest): boolean {
  return !body.tools && JSON.stringify(body).includes('Write a title for a conversation')
}

function nameAfterFirstSentence({ turns }: ModelRequest): readonly AnswerPart[] {
  return [turns.at(-1)?.text.split(/[.!?\n]/, 1)[0] ?? '']
}

async function readRequest(incoming: IncomingMessage, response: ServerResponse): Promise<ModelRequest> {
  const ended = once(response, 'close').then(() => (response.writableFinished ? 'whole' : 'broken'))
  const { method = 'GET', headers, url = '/' } = incoming
  const { pathname: path } = new URL(url, 'http://localhost')
  const body = parseObject(await text(incoming))
  // Google has the model in the address.
  const model = /^\/v1beta\/models\/(.+):streamGenerateContent$/.exec(path)?.[1]
  return model
    ? { method, path: '/v1beta/generateContent', headers, body: { ...body, model, stream: true }, turns: [], ended }
    : { method, path, headers, body, turns: [], ended }
}

function parseObject(json: string): JsonObject {
  const value = parseInput(json)
  return isRecord(value) ? value : {}
}

/** Lists the models in a form that suits all other APIs at once. */
function listModels(response: ServerResponse): void {
  const data = MODELS.map((id) => ({
    id,
    object: 'model',
    created: 1_767_225_600,
    owned_by: 'pretend',
    type: 'model',
    display_name: id,
    created_at: '2026-01-01T00:00:00Z',
  }))
  response.writeHead(200, { 'content-type': 'application/json' })
  response.end(JSON.stringify({ object: 'list', has_more: false, data }))
}

function listGoogleModels(response: ServerResponse): void {
  const models = MODELS.map((id) => ({
    name: `models/${id}`,
    displayName: id,
    inputTokenLimit: 1_048_576,
    supportedGenerationMethods: ['generateContent', 'countTokens'],
    thinking: true,
  }))
  response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify({ models }))
}
