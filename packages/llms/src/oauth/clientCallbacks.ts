/** How a sign-in reaches the person. */
export interface OAuthClientCallbacks {
  /** Where to sign in. */
  onAuth?(place: { url: string; instructions?: string }): void
  /** Asks for the answer when the browser has not brought it: the whole address that it ended at, or the code. */
  onPrompt?(question: { message: string }): Promise<string>
  onServerListening?(): void
  onServerClose?(): void
}

interface ClientOptions extends Pick<OAuthClientCallbacks, 'onPrompt' | 'onServerListening' | 'onServerClose'> {
  /** Shows one line of text. */
  onOutput?(line: string): void
  openUrl?(url: string): unknown
  onOpenUrlError?(failure: { url: string; error: unknown }): void
}

/** For programs that show lines of text: the address always stands there, too, for whom the browser does not open. */
export function createOAuthClientCallbacks(options: ClientOptions): OAuthClientCallbacks {
  const { onOutput, openUrl, onOpenUrlError, onPrompt, onServerListening, onServerClose } = options
  return {
    onAuth({ url, instructions = 'Complete sign-in in your browser.' }) {
      onOutput?.(instructions)
      if (openUrl) {
        // Catches synchronous errors, too.
        new Promise((resolve) => resolve(openUrl(url))).catch((error: unknown) => onOpenUrlError?.({ url, error }))
      }
      onOutput?.(url)
    },
    onPrompt,
    onServerListening,
    onServerClose,
  }
}
