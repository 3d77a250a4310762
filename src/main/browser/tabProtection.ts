import { localizedError } from '@loomdesk/ipc'
import type { PasswordWatch } from './passwordWatch.ts'

/**
 * What agents may not see of a tab where a password of the vault was entered. It lasts as long as the tab, and the tabs that
 * its page opens share it.
 */
export class TabProtection {
  readonly watch: PasswordWatch
  readonly #secrets = new Set<string>()
  /** What the agent has not heard of yet. */
  readonly #warnings = new Set<string>()
  #entries = 0

  constructor(watch: PasswordWatch) {
    this.watch = watch
    watch.onSent(({ password, site, outcome }) => {
      if (outcome === 'sent' || !this.#secrets.has(password)) return
      this.#warnings.add(
        outcome === 'stopped'
          ? `The page was kept from sending the password to ${site}, where it does not belong. If the sign-in needs that, the user has to sign in themselves.`
          : `The page has sent the password to ${site}, where it does not belong. Tell the user to change it.`,
      )
    })
  }

  get isProtected(): boolean {
    return this.#secrets.size > 0
  }

  /** Protects the tab from now on. The page must not have the password before. */
  async add(password: string, origin: string, username = ''): Promise<void> {
    await this.watch.add(password, origin)
    this.#secrets.add(password).add(username)
  }

  /** Keeps everybody from reading the page while a secret is on its way into it. */
  async whileEntering<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#entries++
    try {
      return await work()
    } finally {
      this.#entries--
    }
  }

  requireNoEntry(): void {
    if (this.#entries > 0) throw new Error('A secret is being entered in this tab. Try again once that is done.')
  }

  requireUnprotected(
    message = 'Esta pestaña contiene una sesión protegida: capturas, consola y red deshabilitadas hasta cerrarla',
  ): void {
    this.requireNoEntry()
    if (this.isProtected) throw localizedError(message, 'browserFailure.protected')
  }

  /** Fails where a picture of a page with this text would show a secret. */
  requireHidden(text: string): void {
    if (this.redact(text) !== text)
      throw new Error('The page shows a password of the vault, so there is no picture of it.')
  }

  redact(text: string): string {
    return this.watch.redact(text, [...this.#secrets])
  }

  /** Redacts the message of an error, which may quote the page. */
  redactError(error: unknown): unknown {
    if (!(error instanceof Error)) return error
    const message = this.redact(error.message)
    return message === error.message ? error : new Error(message)
  }

  takeWarnings(): string[] {
    const warnings = [...this.#warnings].map((warning) => this.redact(warning))
    this.#warnings.clear()
    return warnings
  }
}
