import { isRecord, type ModelInfo, type ModelPricing, withoutUndefined } from '@loomdesk/engine-shared'
import { type ModelMap, sortModelsByReleaseDate } from './generatedCatalog.ts'

type Fields = Readonly<Record<string, unknown>>

/** Where the public model catalogue stands. */
export const MODEL_CATALOG_URL = 'https://models.dev/api.json'

/** In milliseconds, for the whole document. */
const LOAD_TIMEOUT = 60_000

/** For how long a loaded catalogue counts as the present one. */
const CACHE_LIFETIME_MS = 60 * 60_000

/** By address. A catalogue that is still being loaded does not expire. */
const liveCatalogs = new Map<string, { catalog: Promise<Record<string, ModelMap>>; expiresAt: number }>()

/** The same catalogue for everybody who asks within its lifetime. After a failure, the next one loads it again. */
export function getLiveModelsCatalog({
  url = MODEL_CATALOG_URL,
  cacheTtlMs = CACHE_LIFETIME_MS,
}: { url?: string; cacheTtlMs?: number } = {}): Promise<Record<string, ModelMap>> {
  const now = Date.now()
  const known = liveCatalogs.get(url)
  if (known && known.expiresAt > now) return known.catalog
  const catalog = loadAnew(url, now + cacheTtlMs)
  liveCatalogs.set(url, { catalog, expiresAt: Infinity })
  return catalog
}

async function loadAnew(url: string, expiresAt: number): Promise<Record<string, ModelMap>> {
  try {
    const catalog = await loadModelCatalog(url)
    liveCatalogs.set(url, { catalog: Promise.resolve(catalog), expiresAt })
    return catalog
  } catch (error) {
    liveCatalogs.delete(url)
    throw error
  }
}

/** Loads the public model catalogue. Services without a model that calls tools are left out. */
export async function loadModelCatalog(
  url: string,
  options: { signal?: AbortSignal; fetch?: typeof fetch; timeoutMs?: number } = {},
): Promise<Record<string, ModelMap>> {
  const { signal, fetch: send = fetch, timeoutMs = LOAD_TIMEOUT } = options
  const timeout = AbortSignal.timeout(timeoutMs)
  const response = await send(url, { signal: signal ? AbortSignal.any([signal, timeout]) : timeout })
  if (!response.ok) {
    await response.body?.cancel()
    throw new Error(`Failed to load the model catalogue from ${url}: HTTP ${response.status}`)
  }
  return readModelCatalog(await response.json())
}

/** Reads the models of a catalogue's document, by the service's key there. */
export function readModelCatalog(document: unknown): Record<string, ModelMap> {
  const services = Object.entries(asFields(document)).map(([key, service]) => {
    const entries = Object.entries(asFields(asFields(service).models))
    const offered = entries.filter(([, entry]) => isRecord(entry) && entry.tool_call === true && !isDeprecated(entry))
    const models = offered.map(([id, entry]) => [id, toModelInfo(id, asFields(entry))] as const)
    return [key, sortModelsByReleaseDate(Object.fromEntries(models))] as const
  })
  return Object.fromEntries(services.filter(([, models]) => Object.keys(models).length > 0))
}

function toModelInfo(id: string, entry: Fields): ModelInfo {
  const limit = asFields(entry.limit)
  const [contextWindow, maxTokens] = [readTokens(limit.context), readTokens(limit.output)]
  return withoutUndefined({
    id,
    name: readText(entry.name) ?? id,
    contextWindow,
    maxInputTokens: readTokens(limit.input),
    // Many entries repeat the window here. Sent as a limit, that would leave no room for the prompt.
    maxTokens: maxTokens === contextWindow ? undefined : maxTokens,
    capabilities: toCapabilities(entry),
    pricing: readPricing(asFields(entry.cost)),
    status: readText(entry.status),
    releaseDate: readText(entry.release_date),
    family: readText(entry.family),
  })
}

function toCapabilities(entry: Fields): string[] {
  const { input } = asFields(entry.modalities)
  const takes = (kind: string) => Array.isArray(input) && input.includes(kind)
  const { cache_read: cacheRead, cache_write: cacheWrite } = asFields(entry.cost)
  const capabilities: [name: string, isGiven: boolean][] = [
    ['images', takes('image')],
    ['files', takes('pdf')],
    ['tools', entry.tool_call === true],
    ['reasoning', entry.reasoning === true],
    ['structured_output', entry.structured_output === true],
    ['temperature', entry.temperature === true],
    // A cache that costs nothing is one, too.
    ['prompt-cache', isPrice(cacheRead) || isPrice(cacheWrite)],
  ]
  return capabilities.filter(([, isGiven]) => isGiven).map(([name]) => name)
}

/** What is free of charge for some costs others money, so a model that has only zeros counts as one without a price. */
function readPricing({ input, output, cache_read, cache_write }: Fields): ModelPricing | undefined {
  const pricing = {
    input: readPrice(input),
    output: readPrice(output),
    cacheRead: readPrice(cache_read),
    cacheWrite: readPrice(cache_write),
  }
  return Object.values(pricing).some(Boolean) ? withoutUndefined(pricing) : undefined
}

function isDeprecated({ status }: Fields): boolean {
  return status === 'deprecated'
}

function readPrice(value: unknown): number | undefined {
  return isPrice(value) ? value : undefined
}

function isPrice(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0
}

function readTokens(value: unknown): number | undefined {
  return typeof value === 'number' && value >= 1 && value <= Number.MAX_SAFE_INTEGER ? Math.floor(value) : undefined
}

function readText(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() !== '' ? value : undefined
}

function asFields(value: unknown): Fields {
  return isRecord(value) ? value : {}
}
