import { formatRequestError, isRecord, parseJson } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import type { ModelExistence, ModelSource, OllamaCatalogEntry } from '@loomdesk/ipc/areas/ollama'
import { fetchJson, readEntries, readId } from '../providers/index.ts'

/** What Ollama calls the hub in the names of its models. */
const HUB_HOST = 'hf.co'
const MANIFEST_TYPE = 'application/vnd.docker.distribution.manifest.v2+json'
const EXISTS_TIMEOUT_MS = 12_000
const HUB_TIMEOUT_MS = 20_000
/** The quantization at the end of a file's name, behind "-" or ".". */
const QUANTIZATION = /[-.]((?:IQ|Q)\d\w*|BF16|F16|F32)\.gguf$/i

export const BUILTIN_SOURCES: readonly Omit<ModelSource, 'hidden'>[] = [
  { id: 'ollama', name: 'Ollama', host: '', search: 'none', builtin: true },
  { id: 'huggingface', name: 'Hugging Face', host: HUB_HOST, search: 'huggingface', builtin: true },
]

/** Refuses what is not the bare name of a host, with or without a port. Empty text stands for Ollama's library. */
export function validateSourceHost(host: string): void {
  const name = host.trim()
  if (name === '') return
  const refuse = (message: string) => localizedError(message, 'ollamaRefusal.host', { host })
  if (/^[a-z][a-z\d+.-]*:\/\//i.test(name)) {
    throw refuse(`A source host is a bare host name, without "http://" — got "${host}".`)
  }
  if (/[\s/]/.test(name)) throw refuse(`A source host cannot contain spaces or slashes — got "${host}".`)
  // "good.org@evil.org" is an address of evil.org.
  const url = URL.parse(`https://${name}/`)
  const isWhole = url !== null && [url.host, `${url.hostname}:443`].includes(name.toLowerCase())
  if (!name.includes('.') || !isWhole) throw refuse(`"${host}" does not look like a host name.`)
}

type SourceHost = Pick<ModelSource, 'host'>

/** `library` is the host that publishes Ollama's own models. */
function registryHostFor(source: SourceHost, library: string): string {
  return source.host.trim() || library
}

/** Names a model as a server is asked to download it. */
function fullModelName(source: SourceHost, model: string): string {
  const [host, name] = [source.host.trim(), model.trim()]
  return host === '' || name.startsWith(`${host}/`) ? name : `${host}/${name}`
}

/** Answers where the registry describes a model. */
export function manifestUrl(source: SourceHost, model: string, library: string): string {
  const host = source.host.trim()
  const typed = model.trim()
  const name = host !== '' && typed.startsWith(`${host}/`) ? typed.slice(host.length + 1) : typed
  const colon = name.lastIndexOf(':')
  const hasTag = colon > name.lastIndexOf('/')
  const repository = hasTag ? name.slice(0, colon) : name
  const tag = hasTag ? name.slice(colon + 1) : 'latest'
  const path = repository.includes('/') ? repository : `library/${repository}`
  return `https://${registryHostFor(source, library)}/v2/${encodePath(path)}/manifests/${encodePath(tag)}`
}

/** Asks a registry whether it has a model, and how large that is. Fails when nobody can tell. */
export async function modelExists(source: SourceHost, model: string, library: string): Promise<ModelExistence> {
  const fullName = fullModelName(source, model)
  const registryHost = registryHostFor(source, library)
  const url = manifestUrl(source, model, library)
  const response = await fetch(url, {
    headers: { accept: MANIFEST_TYPE },
    signal: AbortSignal.timeout(EXISTS_TIMEOUT_MS),
  }).catch((error: unknown) => {
    const reason = formatRequestError(error)
    const message = `Cannot reach ${registryHost} to check "${fullName}" (${reason}).`
    throw localizedError(message, 'ollamaRefusal.registry', { host: registryHost, reason }, error)
  })
  if (response.status === 404) return { fullName, registryHost, exists: false }
  if (!response.ok) {
    const reason = `HTTP ${response.status} ${response.statusText}`.trimEnd()
    const message = `${registryHost} answered ${reason} for "${fullName}".`
    throw localizedError(message, 'ollamaRefusal.registry', { host: registryHost, reason })
  }
  // The model exists, even if its manifest cannot be read.
  const manifest = parseJson(await response.text().catch(() => ''))
  const sizes = readEntries(manifest, 'layers').map(({ size }) => (typeof size === 'number' ? size : 0))
  const sizeBytes = sizes.reduce((sum, size) => sum + size, 0)
  return { fullName, registryHost, exists: true, ...(sizeBytes > 0 && { sizeBytes }) }
}

/** The models of the hub that an Ollama server can download, the most wanted first. */
export async function searchHuggingFace(query: string, hubUrl: string): Promise<OllamaCatalogEntry[]> {
  const parameters = { search: query, apps: 'ollama', sort: 'downloads', direction: '-1', limit: '25' }
  const address = `${hubUrl}?${new URLSearchParams(parameters).toString()}`
  const answer = await fetchJson(address, { timeoutMs: HUB_TIMEOUT_MS })
  if (!Array.isArray(answer)) throw new Error('Hugging Face answered something that is not a list of models.')
  return answer.filter(isRecord).flatMap(({ id, downloads }) => {
    if (typeof id !== 'string' || id === '') return []
    const name = `${HUB_HOST}/${id}`
    return [{ name, source: 'huggingface' as const, ...(typeof downloads === 'number' && { downloads }) }]
  })
}

/** How the files of a repository are quantized, as "Q4_K_M". */
export async function huggingFaceQuantizations(repo: string, hubUrl: string): Promise<string[]> {
  const id = repo.trim().replace(`${HUB_HOST}/`, '')
  const answer = await fetchJson(`${hubUrl}/${encodePath(id)}`, { timeoutMs: HUB_TIMEOUT_MS })
  const files = readEntries(answer, 'siblings').map(({ rfilename }) => readId(rfilename))
  const labels = files.flatMap((file) => QUANTIZATION.exec(file)?.[1]?.toUpperCase() ?? [])
  return [...new Set(labels)].toSorted()
}

/** "." and ".." would lead to another place of the registry, which follows them encoded, too. */
function encodePath(name: string): string {
  const pieces = name.split('/')
  if (pieces.some((piece) => piece === '' || piece === '.' || piece === '..')) {
    throw localizedError(`"${name}" cannot be the name of a model.`, 'ollamaRefusal.modelName', { name })
  }
  return pieces.map(encodeURIComponent).join('/')
}
