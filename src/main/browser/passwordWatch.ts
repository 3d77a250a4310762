import type { EmbeddedRequest, EmbeddedViews } from '@loomdesk/desktop-shell'
import { holdsSecret, maskSecrets, maskWholeSecrets } from '@loomdesk/engine-shared'

/** A password that a page has sent. "escaped" went to another site over a connection that cannot be stopped. */
export interface SentPassword {
  password: string
  site: string
  outcome: 'sent' | 'stopped' | 'escaped'
}

const MARKER = '[REDACTED]'
const LARGE_BODY = 1024 * 1024
const MOST_TYPED = 1000

type RequestWatch = Parameters<EmbeddedViews['watchRequests']>[1]

/** Keeps the passwords that were entered in a session's pages on the sites where that was. */
export class PasswordWatch {
  readonly #start: (mayLeave: RequestWatch) => Promise<void>
  /** The sites of each password. */
  readonly #sites = new Map<string, Set<string>>()
  /** The passwords that the person has entered as well. Where these go is up to them. */
  readonly #released = new Set<string>()
  #typedByPerson = ''
  readonly #listeners = new Set<(sent: SentPassword) => void>()
  #findDomain: (host: string) => string | null = () => null

  constructor(start: (mayLeave: RequestWatch) => Promise<void>) {
    this.#start = start
  }

  get isNeeded(): boolean {
    return this.#sites.size > 0
  }

  /**
   * Strikes out the passwords, also for tabs where none was entered: another page of the site may show it, such as its
   * settings.
   */
  redact(text: string, names: readonly string[] = []): string {
    const passwords = [...this.#sites.keys()]
    // Pages write some of their texts in capitals, and cut what is too long for them.
    const secrets = [...passwords, ...names].flatMap((secret) => [secret, secret.toUpperCase(), secret.toLowerCase()])
    return secrets.length === 0 ? text : maskSecrets(maskWholeSecrets(text, secrets, MARKER), passwords, MARKER)
  }

  /** Watches a password from now on. The page must not have it before. */
  async add(password: string, origin: string): Promise<void> {
    // The list of all domains takes long to load, and few sessions need it.
    const { getDomain } = await import('tldts')
    this.#findDomain = (host) => getDomain(host, { allowPrivateDomains: true })
    const sites = this.#sites.get(password) ?? new Set()
    this.#sites.set(password, sites.add(this.#siteOf(new URL(origin).hostname)))
    this.#released.delete(password)
    this.#typedByPerson = ''
    await this.#watch()
  }

  /** Watches the requests of a browser process that has begun since. */
  async resume(): Promise<void> {
    if (this.isNeeded) await this.#watch()
  }

  /**
   * Notes what the person types. Some sites have their sign-in on another one, where only the person may enter the
   * password.
   */
  followPerson(key: string, text = ''): void {
    const typed = key === 'Backspace' ? this.#typedByPerson.slice(0, -1) : this.#typedByPerson + text
    this.#typedByPerson = this.#sites.size === 0 ? '' : typed.slice(-MOST_TYPED)
    for (const password of this.#sites.keys()) if (typed.includes(password)) this.#released.add(password)
  }

  /** Looks at a message that has left already, or at the address of a connection. */
  noteMessage(url: string, body = Buffer.alloc(0)): void {
    this.#follow({ url, headers: {}, body }, 'escaped')
  }

  /** Answers a function that ends the subscription. */
  onSent(listener: (sent: SentPassword) => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  #watch(): Promise<void> {
    return this.#start((request) => this.#follow(request, 'stopped'))
  }

  /** Answers false for a request that takes a password elsewhere, in whatever form. */
  #follow(request: EmbeddedRequest, unwanted: 'stopped' | 'escaped'): boolean {
    const { protocol, hostname } = new URL(request.url)
    // Such addresses send nothing over the network.
    if (/^(about|blob|data):$/.test(protocol) || this.#sites.size === 0) return true
    const isEncrypted = /^(https|wss):$/.test(protocol)
    // Not the whole host, as the password may be a part of it.
    const site = `${isEncrypted ? '' : `${protocol}//`}${this.#siteOf(hostname)}`
    let isAtHome = true
    for (const [password, sites] of this.#sites) {
      const mayHaveIt = sites.has(site) || this.#released.has(password)
      if (!mayHold(request, password, mayHaveIt)) continue
      isAtHome &&= mayHaveIt
      for (const listener of this.#listeners) listener({ password, site, outcome: mayHaveIt ? 'sent' : unwanted })
    }
    return isAtHome
  }

  /** The address of a machine, or a name within a company's network, belongs to no domain. */
  #siteOf(hostname: string): string {
    return this.#findDomain(hostname) ?? hostname
  }
}

function mayHold({ url, headers, body }: EmbeddedRequest, password: string, mayHaveIt: boolean): boolean {
  // An upload takes long to look through, and no sign-in is as large.
  if (mayHaveIt && (!body || body.length > LARGE_BODY)) return false
  if (!body) return true
  const head = [url, ...Object.values(headers), ''].join(' ')
  return holdsSecret(Buffer.concat([Buffer.from(head), body]), password)
}
