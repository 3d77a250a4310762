/*
 * Fetches the models of a plan and turns the service's loosely shaped entries into a small,
 * uniform list. The request fails loudly on a refusal, an unknown shape or an empty result, so a
 * caller that gets a list can count on at least one model. Single entries that cannot be used are
 * dropped in silence, and details that cannot be read are left out of the model.
 */
import { isRecord, maskSecrets, parseJson, withoutUndefined } from '@loomdesk/engine-shared'
import { deriveOpenAICodexAccountId } from '../config/openAiCodexHeaders.ts'
import { OPENAI_CODEX_OAUTH_CONFIG as CONFIG } from './codexConfig.ts'
import { boundRequest } from './codexTokens.ts'

interface CodexModel {
  id: string
  name: string
  /** In tokens. */
  contextWindow?: number
  /** How hard it can think, as the service names it. */
  reasoningEfforts?: string[]
}

/** The service has refused to list its models. */
export class CodexModelListError extends Error {
  override readonly name = 'CodexModelListError'
  readonly status: number

  constructor(status: number, body: string) {
    // An empty body adds nothing, not even the colon; a long one is cut to 300 characters.
    const reason = body && `: ${body.slice(0, 300)}`
    super(`The ChatGPT subscription rejected the model list (HTTP ${status})${reason}`)
    this.status = status
  }
}

/** Lists the models that a signed-in person's plan has. */
export async function listOpenAICodexModels({
  accessToken,
  accountId = deriveOpenAICodexAccountId(accessToken),
  baseUrl = CONFIG.modelEndpoint,
  fetchImpl = fetch,
  signal,
}: {
  accessToken: string
  accountId?: string
  baseUrl?: string
  fetchImpl?: typeof fetch
  signal?: AbortSignal
}): Promise<CodexModel[]> {
  // Slashes at the end of the base are dropped, so `/codex/` and `/codex` both lead to
  // `/codex/models`.
  const address = `${baseUrl.replace(/\/+$/, '')}/models?client_version=${encodeURIComponent(CONFIG.clientVersion)}`
  const response = await fetchImpl(address, {
    headers: {
      authorization: `Bearer ${accessToken}`,
      accept: 'application/json',
      ...(accountId && { 'ChatGPT-Account-Id': accountId }),
    },
    signal: boundRequest(signal),
  })
  const text = await response.text()
  // The token is masked before the constructor shortens the text. The other way round, the cut
  // could leave half a token, which the mask would no longer match.
  if (!response.ok) throw new CodexModelListError(response.status, maskSecrets(text, [accessToken], '[redacted]'))
  const body = parseJson(text)
  if (!isRecord(body) || !Array.isArray(body.models)) {
    throw new Error('The ChatGPT subscription returned no `models` array; the endpoint contract changed.')
  }
  // An entry gives a list of one model or of none, so `flatMap` reads and filters in one step.
  const models = body.models.flatMap(readModel)
  if (models.length === 0) throw new Error('The ChatGPT subscription listed no usable models for this account.')
  return models
}

function readModel(entry: unknown): CodexModel[] {
  if (!isRecord(entry)) return []
  const { slug: id, visibility, display_name: name, context_window: contextWindow } = entry
  // Only the exact word `list` lets a model through; an entry without a visibility is dropped like
  // a hidden one.
  if (visibility !== 'list' || typeof id !== 'string' || id === '') return []
  const model = {
    id,
    name: typeof name === 'string' ? name : id,
    contextWindow: typeof contextWindow === 'number' ? contextWindow : undefined,
    reasoningEfforts: readReasoningEfforts(entry),
  }
  return [withoutUndefined(model)]
}

/** The service has named and written them in several ways. */
function readReasoningEfforts(entry: Record<string, unknown>): string[] | undefined {
  // The first field that is neither null nor undefined decides, even if it is an empty list; later
  // fields are then not looked at.
  const efforts =
    entry.supported_reasoning_levels ??
    entry.supported_reasoning_efforts ??
    entry.reasoning_levels ??
    entry.reasoning_efforts
  const names = Array.isArray(efforts) ? efforts.flatMap(readEffort) : isRecord(efforts) ? readSwitches(efforts) : []
  return names.length > 0 ? names : undefined
}

function readEffort(item: unknown): string[] {
  // The first text among these fields counts, in this order: `{ level: 'high' }` gives `high`, a
  // bare `'max'` gives `max`, and `7` gives nothing.
  const candidates = isRecord(item) ? [item.effort, item.level, item.name, item.value] : [item]
  const name = candidates.find((candidate) => typeof candidate === 'string')
  return name === undefined ? [] : [name]
}

function readSwitches(efforts: Record<string, unknown>): string[] {
  // Only a literal `false` switches a name off: `{ low: true, medium: {}, high: false }` gives
  // `low` and `medium`.
  return Object.keys(efforts).filter((name) => efforts[name] !== false)
}
