/*
 * Gives the MCP client library what it needs for OAuth at one server, and keeps what it gets back.
 * Tokens and the client secret share one entry in the secret store, while client information,
 * redirect address and discovery result go to the settings file. The state and the code verifier
 * exist only in memory, so one instance must see a sign-in through from start to end.
 */
import { randomUUID } from 'node:crypto'
import type {
  OAuthClientMetadata,
  OAuthClientProvider,
  OAuthDiscoveryState,
  StoredOAuthClientInformation,
  StoredOAuthTokens,
} from '@modelcontextprotocol/client'
import { changeOAuthState, readOAuthState } from './oauthState.ts'
import { type McpSecretStore, type OAuthSecrets, readOAuthSecrets, toMcpSecretKey } from './oauthSecrets.ts'

export interface OAuthProviderOptions {
  serverName: string
  /** Nobody else ever gets what this server's sign-in has brought. */
  serverUrl: string
  settingsPath: string
  secretStore: McpSecretStore
  /** For a sign-in that a person has begun. Without it, the server gets what is stored, or nothing. */
  signIn?: {
    clientName: string
    redirectUrl: string
    openUrl(url: string): Promise<void>
  }
}

/** Keeps the sign-in at one server: what opens it encrypted, the rest in the settings file. */
export class McpOAuthProvider implements OAuthClientProvider {
  readonly #options: OAuthProviderOptions
  /**
   * Fixed for the life of the instance, because the callback listener is told to expect it before
   * the library puts it into the sign-in address.
   */
  readonly #state = randomUUID()
  #codeVerifier = ''
  /**
   * The tokens last handed out, against which invalidateCredentials tells whether the stored ones
   * have changed since.
   */
  #lastTokens: StoredOAuthTokens | undefined

  constructor(options: OAuthProviderOptions) {
    this.#options = options
  }

  get redirectUrl(): string {
    // Without signIn no browser is sent to this address, since redirectToAuthorization throws
    // first.
    return this.#options.signIn?.redirectUrl ?? 'http://127.0.0.1/'
  }

  get clientMetadata(): OAuthClientMetadata {
    return {
      client_name: this.#options.signIn?.clientName ?? 'loomdesk',
      redirect_uris: [this.redirectUrl],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
    }
  }

  state(): string {
    return this.#state
  }

  clientInformation(): StoredOAuthClientInformation | undefined {
    const { clientInformation } = readOAuthState(this.#options)
    if (!clientInformation) return undefined
    // The secret was split off when the client was saved, and is put back here. A client without
    // one gets no client_secret key at all.
    const { clientSecret } = this.#readSecrets()
    return {
      ...(clientInformation as StoredOAuthClientInformation),
      ...(clientSecret !== undefined && { client_secret: clientSecret }),
    }
  }

  async saveClientInformation(information: StoredOAuthClientInformation): Promise<void> {
    const { client_secret: clientSecret, ...clientInformation } = information
    // Passed on even when undefined, which clears the secret of an earlier client.
    await this.#changeSecrets({ clientSecret })
    await changeOAuthState(this.#options, (state) => ({ ...state, clientInformation, redirectUrl: this.redirectUrl }))
  }

  tokens(): StoredOAuthTokens | undefined {
    this.#lastTokens = this.#readSecrets().tokens
    return this.#lastTokens
  }

  saveTokens(tokens: StoredOAuthTokens): Promise<void> {
    return this.#changeSecrets({ tokens })
  }

  async redirectToAuthorization(url: URL): Promise<void> {
    const { signIn, serverName } = this.#options
    if (!signIn) throw new Error(`The sign-in at the MCP server "${serverName}" is no longer valid.`)
    // A server chooses this address, and a browser opens more than pages.
    if (!/^https?:$/.test(url.protocol)) throw new Error(`The sign-in page has no web address: ${url.href}`)
    await signIn.openUrl(url.href)
  }

  saveCodeVerifier(codeVerifier: string): void {
    this.#codeVerifier = codeVerifier
  }

  codeVerifier(): string {
    return this.#codeVerifier
  }

  async saveDiscoveryState(discoveryState: OAuthDiscoveryState): Promise<void> {
    await changeOAuthState(this.#options, (state) => ({ ...state, discoveryState: { ...discoveryState } }))
  }

  discoveryState(): OAuthDiscoveryState | undefined {
    return readOAuthState(this.#options).discoveryState as OAuthDiscoveryState | undefined
  }

  async invalidateCredentials(scope: 'all' | 'client' | 'tokens' | 'verifier' | 'discovery'): Promise<void> {
    if (scope === 'all' || scope === 'client') {
      await this.#changeSecrets({ clientSecret: undefined })
      await changeOAuthState(this.#options, (state) => ({ ...state, clientInformation: undefined }))
    }
    if (scope === 'all' || scope === 'discovery') {
      await changeOAuthState(this.#options, (state) => ({ ...state, discoveryState: undefined }))
    }
    // For 'client' and 'discovery' the work is done by now, and 'verifier' changes nothing.
    if (scope !== 'all' && scope !== 'tokens') return
    // Another session may have renewed them meanwhile, which makes the older ones invalid.
    const isRenewed = this.#readSecrets().tokens?.access_token !== this.#lastTokens?.access_token
    if (scope === 'all' || !isRenewed) await this.#changeSecrets({ tokens: undefined })
  }

  #readSecrets(): OAuthSecrets {
    return readOAuthSecrets(this.#options)
  }

  async #changeSecrets(change: Partial<OAuthSecrets>): Promise<void> {
    const { serverName, serverUrl, secretStore } = this.#options
    // A key that is present but undefined overrides the stored value, so { tokens: undefined }
    // removes the tokens and keeps the client secret. Once neither is left, the whole entry is
    // deleted. The address is written along, since readOAuthSecrets ignores an entry without the
    // right one.
    const secrets = { ...this.#readSecrets(), ...change }
    const key = toMcpSecretKey(serverName)
    if (secrets.tokens || secrets.clientSecret) await secretStore.set(key, JSON.stringify({ ...secrets, serverUrl }))
    else await secretStore.delete(key)
  }
}
