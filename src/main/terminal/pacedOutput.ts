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
 *
 * While there is no page, the program goes on. The next page begins with the last of its output.
 */
export class PacedOutput {
  readonly #needs: Needs
  /** The last of all output, and at most twice as much as a page begins with. */
  #recent = ''
  #waiting = ''
  #hasPage = false
  #isPageBusy = false

  constructor(needs: Needs) {
    this.#needs = needs
  }

  push(text: string): void {
    this.#recent += text
    if (this.#recent.length > 2 * maxWaiting) this.#recent = lastLines(this.#recent)
    if (!this.#hasPage) return
    this.#waiting += text
    if (!this.#isPageBusy) this.#send()
    else if (this.#waiting.length >= maxWaiting) this.#needs.pause()
  }

  /** The page has drawn what it got. From the first call on, there is one. */
  proceed(): void {
    if (!this.#hasPage) this.#waiting = lastLines(this.#recent)
    this.#hasPage = true
    this.#isPageBusy = false
    if (this.#waiting) this.#send()
    this.#needs.resume()
  }

  /** The page is gone. */
  release(): void {
    this.#hasPage = false
    this.#waiting = ''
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

/**
 * The end of a text, as much as a page may get at once. It begins with a whole line, as half an escape sequence would
 * show as text.
 */
function lastLines(text: string): string {
  if (text.length <= maxWaiting) return text
  const start = text.length - maxWaiting
  return text.slice(text.indexOf('\n', start) + 1 || start)
}
