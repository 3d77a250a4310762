/*
 * Lists, revokes and carries out OAuth sign-ins at the MCP servers of the settings file. A sign-in
 * starts a local listener for the browser's callback, then tries to connect, and waits for a
 * person only if the server demands it. McpOAuthProvider stores what the sign-in brings, with
 * secrets in the secret store and the rest in the settings file. How the attempt ended is recorded
 * there too, where the status list reads it.
 */
import { formatError } from '@loomdesk/engine-shared'
import { startLocalOAuthServer } from '@loomdesk/engine-llms'
import { McpOAuthProvider } from './oauthProvider.ts'
import { type McpSecretStore, readOAuthSecrets, toMcpSecretKey } from './oauthSecrets.ts'
import { changeOAuthState, parseOAuthState, readOAuthState } from './oauthState.ts'
import { type McpServerRegistration, resolveMcpServerRegistrations } from './settingsFile.ts'
import { createUrlTransport, isSignInMissing, type UrlServer } from './urlTransport.ts'

/**
 * A short fixed list makes it likely that the next sign-in gets the same callback address, and so
 * can use the stored client again.
 */
const CALLBACK_PORTS = [47_623, 47_624, 47_625]
const CALLBACK_PATH = '/auth/mcp'
const SIGN_IN_MS = 5 * 60_000

interface Place {
  settingsPath: string
  secretStore: McpSecretStore
}

export interface McpOAuthStatus {
  serverName: string
  /** Programs on this machine take none. */
  oauthSupported: boolean
  /** Somebody has signed in. */
  oauthConfigured: boolean
  lastError?: string
  lastAuthenticatedAt?: number
}

export function listMcpServerOAuthStatuses({ settingsPath, secretStore }: Place): McpOAuthStatus[] {
  return resolveMcpServerRegistrations(settingsPath)
    .map(({ name: serverName, transport, oauth }) => {
      const { tokens, lastError, lastAuthenticatedAt } = parseOAuthState(oauth)
      // A token may also lie in the settings file itself. It counts there only as a string that is
      // not blank.
      const token = tokens?.access_token
      return {
        serverName,
        oauthSupported: transport.type !== 'stdio',
        oauthConfigured:
          transport.type !== 'stdio' &&
          (readOAuthSecrets({ serverName, serverUrl: transport.url, secretStore }).tokens !== undefined ||
            (typeof token === 'string' && token.trim() !== '')),
        ...(lastError && { lastError }),
        ...(lastAuthenticatedAt && { lastAuthenticatedAt }),
      }
    })
    .toSorted((a, b) => a.serverName.localeCompare(b.serverName))
}

/** Forgets all that a sign-in has brought. */
export async function revokeMcpServerOAuth({ settingsPath, secretStore }: Place, name: string): Promise<void> {
  const serverName = name.trim()
  if (serverName === '') throw new Error('MCP server name cannot be empty.')
  requireServer(settingsPath, serverName)
  await secretStore.delete(toMcpSecretKey(serverName))
  // The new state is built from these two fields alone, which drops the stored client, its
  // redirect address and the discovery result.
  await changeOAuthState({ serverName, settingsPath }, ({ lastError, lastAuthenticatedAt }) => ({
    lastError,
    lastAuthenticatedAt,
  }))
}

type SignInProblem = 'no-port' | 'no-answer' | 'refused'

class SignInError extends Error {
  readonly code: SignInProblem

  constructor(code: SignInProblem, message: string) {
    super(message)
    this.code = code
  }
}

interface SignInOutcome {
  serverName: string
  authorized: boolean
  message: string
  /** What went wrong, where a program may say it in words of its own. */
  code?: SignInProblem
}

interface SignIn extends Place {
  clientName: string
  openUrl(url: string): Promise<void>
}

/** Lets the person sign in at a server, in the browser. */
export async function authorizeMcpServerOAuth(
  { clientName, openUrl, ...place }: SignIn,
  serverName: string,
): Promise<SignInOutcome> {
  // Both checks stand before the try: an unknown name or a stdio server rejects, whereas a sign-in
  // that fails resolves with authorized set to false.
  const { transport } = requireServer(place.settingsPath, serverName)
  if (transport.type === 'stdio') {
    throw new Error(`MCP server "${serverName}" uses stdio transport and does not support OAuth browser flow.`)
  }
  const file = { ...place, serverName }
  try {
    const message = await signIn(serverName, transport, { ...place, clientName, openUrl })
    const lastAuthenticatedAt = Date.now()
    await changeOAuthState(file, (state) => ({ ...state, lastError: undefined, lastAuthenticatedAt }))
    return { serverName, authorized: true, message }
  } catch (error) {
    const message = formatError(error)
    // The time of an earlier successful sign-in stays, since only lastError is replaced.
    await changeOAuthState(file, (state) => ({ ...state, lastError: message }))
    return { serverName, authorized: false, message, ...(error instanceof SignInError && { code: error.code }) }
  }
}

async function signIn(serverName: string, server: UrlServer, { clientName, openUrl, ...place }: SignIn) {
  const provider: McpOAuthProvider = new McpOAuthProvider({
    ...place,
    serverName,
    serverUrl: server.url,
    signIn: {
      clientName,
      openUrl,
      // Provider and listener need each other: the listener starts with the provider's state, and
      // the provider needs the listener's address. A getter puts off the reading until the
      // listener exists; reading it while the provider is built would throw.
      get redirectUrl() {
        return listener.callbackUrl
      },
    },
  })
  const listener = await startLocalOAuthServer({
    ports: CALLBACK_PORTS,
    callbackPath: CALLBACK_PATH,
    expectedState: provider.state(),
    timeoutMs: SIGN_IN_MS,
  })
  const { Client } = await import('@modelcontextprotocol/client')
  const client = new Client({ name: clientName, version: '0.0.0' }, { logger: {} })
  try {
    if (!listener.callbackUrl) {
      throw new SignInError('no-port', `No port is free for the sign-in: ${CALLBACK_PORTS.join(', ')}`)
    }
    // The server knows the application by the address that it came from the last time.
    if (readOAuthState({ serverName, ...place }).redirectUrl !== listener.callbackUrl) {
      // If the client was stored with port 47623 and the listener now has 47624, the old client is
      // forgotten so that another can be registered. Tokens are kept.
      await provider.invalidateCredentials('client')
    }
    const transport = await createUrlTransport(server, provider)
    try {
      // Stored tokens may be enough, and then no browser opens. Otherwise the client library has
      // called redirectToAuthorization before connect fails, so the person already has the page
      // when the wait below begins.
      await client.connect(transport)
      return 'The server is open to you.'
    } catch (error) {
      if (!isSignInMissing(error)) throw error
    }
    const callback = await listener.waitForCallback()
    if (!callback) throw new SignInError('no-answer', 'Nobody has signed in.')
    if (callback.code === undefined) {
      // An answer without a code and without an error counts as a refusal. Other errors, such as
      // 'server_error', are thrown as they are and give an outcome without a code.
      const { error = 'access_denied' } = callback
      throw error === 'access_denied' ? new SignInError('refused', 'The server has given no access.') : new Error(error)
    }
    // This has to be the transport and provider that began the sign-in, since the code verifier
    // lives only in that provider's memory. The tokens arrive through its saveTokens.
    await transport.finishAuth(callback.code, callback.issuer)
    return 'You are signed in.'
  } finally {
    // Runs after success and failure alike, so that the port is free for the next sign-in.
    listener.close()
    await client.close()
  }
}

function requireServer(settingsPath: string, serverName: string): McpServerRegistration {
  const server = resolveMcpServerRegistrations(settingsPath).find(({ name }) => name === serverName)
  if (!server) throw new Error(`MCP server "${serverName}" is not configured.`)
  return server
}
