interface Needs {
  send(text: string): void
  /** Stops reading what the program writes, which then has to wait, and goes on. */
  pause(): void
  resume(): void
}

// What waits is drawn before an answer to Ctrl+C, and much less would be drawn more slowly.
const maxWaiting = 256 * 1024

/**
 * Gives the page a program's output as fast as it draws, one piece after the other. A flood would otherwise fill the memory
 * and be on the screen long after the program was stopped.
 */
export class PacedOutput {
  readonly #needs: Needs
  #waiting = ''
  // Nobody listens before the first call of `proceed`.
  #isPageBusy = true

  constructor(needs: Needs) {
    this.#needs = needs
  }

  push(text: string): void {
    this.#waiting += text
    if (!this.#isPageBusy) this.#send()
    else if (this.#waiting.length >= maxWaiting) this.#needs.pause()
  }

  /** The page has drawn what it got. */
  proceed(): void {
    this.#isPageBusy = false
    if (this.#waiting) this.#send()
    this.#needs.resume()
  }

  /** Sends what is left, with some last words. */
  end(text: string): void {
    this.#waiting += text
    this.#send()
  }

  #send(): void {
    const text = this.#waiting
    this.#waiting = ''
    this.#isPageBusy = true
    this.#needs.send(text)
  }
}
