/** What a sign-in service has sent back through the browser. */
export interface AuthorizationInput {
  code?: string
  state?: string
  /** Who has signed the person in, where a service offers several. */
  provider?: string
  error?: string
}

interface ParseOptions {
  includeProvider?: boolean
  /** Some pages show code and state as "code#state". */
  allowHashCodeState?: boolean
}

/** Reads what a person has pasted: the address at which the browser ended, a part of it, or the bare code. */
export function parseAuthorizationInput(input: string, options: ParseOptions = {}): AuthorizationInput {
  const text = input.trim()
  if (text === '') return {}
  const url = URL.parse(text)
  if (url) return readQuery(url.searchParams, options)
  if (options.allowHashCodeState && text.includes('#')) {
    const [code, state] = text.split('#')
    return { ...(code && { code }), ...(state && { state }) }
  }
  if (text.includes('code=')) return readQuery(new URLSearchParams(text), options)
  return { code: text }
}

function readQuery(query: URLSearchParams, { includeProvider }: ParseOptions): AuthorizationInput {
  const [code, state, provider] = ['code', 'state', 'provider'].map((name) => query.get(name))
  return { ...(code && { code }), ...(state && { state }), ...(includeProvider && provider && { provider }) }
}

/** Takes the answer from the browser or from what the person pastes, whichever comes first. */
export async function resolveAuthorizationCodeInput({
  waitForCallback,
  cancelWait,
  onManualCodeInput,
  parseOptions,
}: {
  waitForCallback(): Promise<AuthorizationInput | null | undefined>
  cancelWait(): void
  onManualCodeInput?(): Promise<string>
  parseOptions?: ParseOptions
}): Promise<AuthorizationInput> {
  if (!onManualCodeInput) return pickAnswer(await waitForCallback())

  const manual: { text?: string; failure?: { error: unknown } } = {}
  const typing = (async () => {
    try {
      manual.text = await onManualCodeInput()
      if (manual.text) cancelWait()
    } catch (error) {
      manual.failure = { error }
      cancelWait()
    }
  })()
  const answer = pickAnswer(await waitForCallback())
  if (!manual.failure && (answer.code || answer.error)) return answer
  // The wait may end while the person is still typing.
  await typing
  if (manual.failure) throw manual.failure.error
  return manual.text ? parseAuthorizationInput(manual.text, parseOptions) : {}
}

function pickAnswer(answer: AuthorizationInput | null | undefined): AuthorizationInput {
  const { code, state, provider, error } = answer ?? {}
  return { ...(code && { code }), ...(state && { state }), ...(provider && { provider }), ...(error && { error }) }
}
