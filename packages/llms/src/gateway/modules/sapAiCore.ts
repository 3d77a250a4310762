/*
 * Reaches SAP AI Core with an account from the settings or, without one, through what the kit
 * finds on the machine. `readConnection` decides this once, when the provider is created. With an
 * account, each call passes through `connect`, which takes a token from `readToken`, wraps it in a
 * destination and asks the kit for a new model. The models of a provider share one token, which a
 * call renews when less than a minute of it is left.
 */
import type { LanguageModelV3 } from '@ai-sdk/provider'
import { isRecord, parseJson } from '@loomdesk/engine-shared'
import { type ProviderModuleFactory, type ProviderSettings, readStringOption, resolveApiKey } from './providerModule.ts'

/** How an account of SAP AI Core is reached. */
interface Connection {
  clientId: string
  clientSecret: string
  tokenUrl: string
  baseUrl: string
}

interface Token {
  value: string
  /** Milliseconds since the epoch. */
  expiresAt: number
}

/** A token that is about to expire is not worth a request. */
const SAFETY_MARGIN = 60_000

export const createSapAiCoreProvider: ProviderModuleFactory = async (settings) => {
  const { createSAPAIProvider } = await import('@jerome-benoit/sap-ai-provider')
  const connection = readConnection(settings)
  const { providerId, options = {}, fetch: send = fetch } = settings
  const deploymentId = readStringOption(settings, 'deploymentId')
  const common = {
    name: providerId,
    ...(deploymentId ? { deploymentId } : { resourceGroup: readStringOption(settings, 'resourceGroup') }),
    api: options.api === 'foundation-models' ? ('foundation-models' as const) : ('orchestration' as const),
    defaultSettings: isRecord(options.defaultSettings) ? options.defaultSettings : undefined,
  }
  let token: Promise<Token> | undefined

  async function readToken(account: Connection): Promise<string> {
    // A failed sign-in stays in `token` as a rejected promise; swallowing it here lets the next
    // call try again instead of failing for good.
    const current = await token?.catch(() => undefined)
    // A token with a lifetime of 3600 seconds is thus reused for 3540.
    if (!current || current.expiresAt < Date.now() + SAFETY_MARGIN) token = requestToken(account, send)
    return (await token!).value
  }

  /** The kit keeps the first service key that it finds for good, so each account hands over a destination of its own. */
  async function connect(modelId: string): Promise<LanguageModelV3> {
    if (!connection) return createSAPAIProvider(common)(modelId)
    const value = await readToken(connection)
    const header = { key: 'Authorization', value: `Bearer ${value}` }
    const destination = {
      url: connection.baseUrl,
      authentication: 'OAuth2ClientCredentials' as const,
      authTokens: [{ type: 'bearer', value, error: null, http_header: header }],
    }
    return createSAPAIProvider({ ...common, destination })(modelId)
  }

  return {
    model: (modelId) => ({
      specificationVersion: 'v3',
      provider: providerId,
      modelId,
      supportedUrls: {},
      // Connecting waits until the call, since `model` must return without a promise, and a model
      // that is kept for long still gets a current token.
      doGenerate: async (call) => (await connect(modelId)).doGenerate(call),
      doStream: async (call) => (await connect(modelId)).doStream(call),
    }),
  }
}

/** Nothing when the settings say nothing of an account: then the machine's own service binding counts. */
function readConnection(settings: ProviderSettings): Connection | undefined {
  const clientId = readStringOption(settings, 'clientId')
  const clientSecret = readStringOption(settings, 'clientSecret') ?? resolveApiKey(settings)
  const tokenUrl = readStringOption(settings, 'tokenUrl')
  const baseUrl = settings.baseUrl?.trim().replace(/\/+$/, '')
  if (clientId && clientSecret && tokenUrl && baseUrl) return { clientId, clientSecret, tokenUrl, baseUrl }
  // An address alone does not count as an account. A client id alone does, and the error then
  // names `sap.clientSecret`, `sap.tokenUrl` and `baseUrl`.
  if (!clientId && !clientSecret && !tokenUrl) return undefined
  const needed = { 'sap.clientId': clientId, 'sap.clientSecret': clientSecret, 'sap.tokenUrl': tokenUrl, baseUrl }
  const missing = Object.entries(needed).flatMap(([name, value]) => (value ? [] : [name]))
  throw new Error(`SAP AI Core provider is missing required configuration: ${missing.join(', ')}.`)
}

async function requestToken({ clientId, clientSecret, tokenUrl }: Connection, send: typeof fetch): Promise<Token> {
  // The path may be configured or not: an address ending in `/oauth/token/` loses slash and path,
  // then gets the path back once.
  const url = `${tokenUrl.replace(/\/+$/, '').replace(/\/oauth\/token$/, '')}/oauth/token`
  const credentials = Buffer.from(`${clientId}:${clientSecret}`).toString('base64')
  // A redirect is not followed but counts as a refusal below, so the credentials are not sent on
  // to another address.
  const response = await send(url, {
    method: 'POST',
    headers: { authorization: `Basic ${credentials}`, 'content-type': 'application/x-www-form-urlencoded' },
    body: 'grant_type=client_credentials',
    redirect: 'manual',
    signal: AbortSignal.timeout(30_000),
  })
  const answer = parseJson(await response.text())
  const { access_token: value, expires_in: seconds } = isRecord(answer) ? answer : {}
  if (!response.ok || typeof value !== 'string') {
    throw new Error(`SAP AI Core refused the sign-in: HTTP ${response.status} from ${new URL(url).host}.`)
  }
  // A missing or unreadable lifetime counts as 0: the token serves the call that asked for it, and
  // the next call requests another.
  return { value, expiresAt: Date.now() + (Number(seconds) || 0) * 1000 }
}
