import { createHash, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'

/** One yes of a person. It ends for good when one of its refresh tokens is spent twice. */
interface SignIn {
  person: Person
  access: string
  refresh: string
  hasEnded: boolean
}

interface Person {
  accountId: string
  email: string
}

/** What a program has to show to get the tokens for a code. */
interface Grant {
  person: Person
  challenge: string
  redirectUri: string
}

const CLIENT = 'app_EMoamEEZ73f0CkXaXp7hrann'

interface Tokens {
  access_token: string
  refresh_token: string
  id_token: string
  expires_in: number
  token_type: string
}

/**
 * Starts a pretend of the service where people sign in with their ChatGPT account. Give its address to the engine as
 * LOOMDESK_OPENAI_AUTH_URL. Like the real one, it takes a refresh token once, and ends the sign-in when it sees it again.
 */
export async function startIdentityService({ port = 0 }: { port?: number } = {}) {
  const grants = new Map<string, Grant>()
  const devices = new Map<string, { id: string; person?: Person }>()
  const signIns = new Map<string, SignIn>()

  const server: Server = createServer({ keepAliveTimeout: 0 }, async (request, response) => {
    if (service.isDown) {
      request.socket.destroy()
      return
    }
    const { pathname, searchParams } = new URL(request.url ?? '/', service.url)
    const body = await readBody(request)
    const answer = await respond(pathname, request.method === 'GET' ? searchParams : body)
    if (typeof answer === 'string') response.writeHead(302, { location: answer }).end()
    else
      response.writeHead(answer.status ?? 200, { 'content-type': 'application/json' }).end(JSON.stringify(answer.body))
  })
  server.listen(port, '127.0.0.1')
  await once(server, 'listening')

  const service = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** Who sits at the browser. */
    person: { accountId: 'account-1', email: 'ada@example.com' },
    /** What they say to the page that asks them. Whoever opens it has answered. */
    saysYes: true,
    /** The ports at which programs listen for the answer. Browsers are sent back to no others. */
    redirectPorts: [1455, 1457],
    /** How long new keys are valid. */
    keyLifetimeMs: 60 * 60_000,
    /** The service cannot be reached. */
    isDown: false,
    /** Every refresh token that programs have shown, in turn. */
    spentTokens: [] as string[],
    /** The next refreshes are answered when this has resolved. By then the old token is spent. */
    beforeAnswer: undefined as (() => unknown) | undefined,

    /** The tokens of a new sign-in, as if the person had just come back from the browser. */
    signIn(): Tokens {
      return signInAs(service.person)
    },
    /** The person enters the code that a program shows them. Answers whether there is one. */
    enterCode(userCode: string): boolean {
      const device = devices.get(userCode)
      if (device) device.person = service.person
      return device !== undefined
    },
    /** Whether a model's service would take the key. */
    acceptsKey(key: string): boolean {
      return (
        [...signIns.values()].some(({ access, hasEnded }) => access === key && !hasEnded) &&
        readExpiry(key) > Date.now()
      )
    },
    /** The models' services take none of the keys any more. */
    endKeys(): void {
      for (const signIn of signIns.values()) signIn.access = ''
    },
    /** Ends all sign-ins, as a new password does. */
    endSignIns(): void {
      for (const signIn of signIns.values()) signIn.hasEnded = true
    },
    async close(): Promise<void> {
      server.close()
      server.closeAllConnections()
      await once(server, 'close')
    },
  }

  async function respond(path: string, input: URLSearchParams): Promise<string | { status?: number; body: object }> {
    switch (path) {
      case '/oauth/authorize':
        return authorize(input)
      case '/oauth/token':
        return input.get('grant_type') === 'refresh_token' ? refresh(input) : exchange(input)
      case '/api/accounts/deviceauth/usercode':
        return startDevice(input)
      case '/api/accounts/deviceauth/token':
        return pollDevice(input)
      default:
        return refuse(404, 'not_found', `There is nothing at ${path}.`)
    }
  }

  function authorize(query: URLSearchParams) {
    const redirectUri = query.get('redirect_uri') ?? ''
    const isKnown = service.redirectPorts.some((known) => redirectUri === `http://127.0.0.1:${known}/auth/callback`)
    const isWhole = query.get('response_type') === 'code' && query.get('code_challenge_method') === 'S256'
    if (!isKnown || !isWhole || query.get('client_id') !== CLIENT) {
      return refuse(400, 'invalid_request', 'This program is not known.')
    }
    const back = new URL(redirectUri)
    back.searchParams.set('state', query.get('state') ?? '')
    if (service.saysYes)
      back.searchParams.set('code', grant(service.person, query.get('code_challenge') ?? '', redirectUri))
    else back.searchParams.set('error', 'access_denied')
    return back.href
  }

  function grant(person: Person, challenge: string, redirectUri: string): string {
    const code = randomUUID()
    grants.set(code, { person, challenge, redirectUri })
    return code
  }

  function exchange(form: URLSearchParams) {
    const code = form.get('code') ?? ''
    const found = grants.get(code)
    grants.delete(code)
    const isOwner = found?.challenge === hash(form.get('code_verifier') ?? '')
    if (!found || !isOwner || found.redirectUri !== form.get('redirect_uri') || form.get('client_id') !== CLIENT) {
      return refuse(400, 'invalid_grant', 'The code is not valid.')
    }
    return { body: signInAs(found.person) }
  }

  async function refresh(form: URLSearchParams) {
    const token = form.get('refresh_token') ?? ''
    service.spentTokens.push(token)
    const signIn = signIns.get(token)
    if (!signIn) return refuse(401, 'refresh_token_expired', 'The refresh token is not known.')
    if (signIn.hasEnded) return refuse(401, 'refresh_token_invalidated', 'The sign-in has ended.')
    if (signIn.refresh !== token) {
      signIn.hasEnded = true
      return refuse(401, 'refresh_token_reused', 'The refresh token has already been used.')
    }
    const tokens = issueTokens(signIn)
    await service.beforeAnswer?.()
    return { body: tokens }
  }

  function signInAs(person: Person): Tokens {
    return issueTokens({ person, access: '', refresh: '', hasEnded: false })
  }

  function issueTokens(signIn: SignIn): Tokens {
    const { accountId, email } = signIn.person
    const exp = Math.floor((Date.now() + service.keyLifetimeMs) / 1000)
    const claims = { exp, jti: randomUUID(), 'https://api.openai.com/auth': { chatgpt_account_id: accountId } }
    signIn.access = toToken(claims)
    signIn.refresh = `refresh-${randomUUID()}`
    signIns.set(signIn.refresh, signIn)
    return {
      access_token: signIn.access,
      refresh_token: signIn.refresh,
      id_token: toToken({ ...claims, email }),
      expires_in: service.keyLifetimeMs / 1000,
      token_type: 'Bearer',
    }
  }

  function startDevice(input: URLSearchParams) {
    if (input.get('client_id') !== CLIENT) return refuse(404, 'not_found', 'This program is not known.')
    const userCode = randomUUID().slice(0, 8).toUpperCase()
    const id = randomUUID()
    devices.set(userCode, { id })
    return { body: { device_auth_id: id, user_code: userCode, interval: '1' } }
  }

  function pollDevice(input: URLSearchParams) {
    const userCode = input.get('user_code') ?? ''
    const { id, person } = devices.get(userCode) ?? {}
    if (!person || id !== input.get('device_auth_id')) return refuse(403, 'pending', 'Nobody has entered the code.')
    devices.delete(userCode)
    const verifier = randomUUID() + randomUUID()
    const challenge = hash(verifier)
    const code = grant(person, challenge, `${service.url}/deviceauth/callback`)
    return { body: { authorization_code: code, code_verifier: verifier, code_challenge: challenge } }
  }

  return service
}

export type IdentityService = Awaited<ReturnType<typeof startIdentityService>>

function refuse(status: number, code: string, message: string) {
  return { status, body: { error: { type: 'invalid_request_error', code, message } } }
}

/** Forms and JSON alike. */
async function readBody(request: IncomingMessage): Promise<URLSearchParams> {
  const body = await text(request)
  return new URLSearchParams(body.startsWith('{') ? (JSON.parse(body) as Record<string, string>) : body)
}

function hash(verifier: string): string {
  return createHash('sha256').update(verifier).digest('base64url')
}

/** A token of which only the form is real: nobody has signed it. */
function toToken(claims: object): string {
  const parts = [{ alg: 'none' }, claims].map((part) => Buffer.from(JSON.stringify(part)).toString('base64url'))
  return `${parts.join('.')}.pretend`
}

function readExpiry(token: string): number {
  const claims = JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString()) as { exp: number }
  return claims.exp * 1000
}
