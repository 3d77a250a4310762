import { createHash } from 'node:crypto'
import { open } from 'node:fs/promises'
import { basename } from 'node:path'
import { formatError, formatRequestError, isRecord, parseJson } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import type { UploadProgress } from '@loomdesk/ipc/areas/ollama'
import { HttpStatusError } from '../providers/index.ts'
import { ask, describeRefusal, ndjsonLines, type OllamaEndpoint, type ResolveEndpoint, send } from './ollamaRequests.ts'
import { toPercent } from './pullAggregator.ts'
import { nameWithTag, Transfers } from './transfers.ts'

const GGUF_MAGIC = 'GGUF'
/** The size of a piece. Smaller ones take the connection three times as long. */
const PIECE_BYTES = 1024 * 1024

interface Needs {
  resolveEndpoint: ResolveEndpoint
  broadcast(progress: UploadProgress): void
  modelsChanged(change: { providerId: string }): void
}

interface Upload {
  providerId: string
  filePath: string
  model: string
  /** The person knows that the model takes the place of an installed one. */
  replace?: boolean
}

/** Installs models that people have as files on Ollama servers. */
export function createOllamaUploadService(needs: Needs): OllamaUploadService {
  return new OllamaUploadService(needs)
}

class OllamaUploadService {
  readonly #needs: Needs
  readonly #uploads: Transfers<UploadProgress>

  constructor(needs: Needs) {
    this.#needs = needs
    this.#uploads = new Transfers(needs.broadcast)
  }

  /**
   * Answers when the work has begun, or with the name of the installed model whose place it would take. Events tell the
   * rest.
   */
  async upload({ providerId, filePath, model, replace = false }: Upload): Promise<{ wouldReplace?: string }> {
    const reference = { providerId, model }
    if (this.#uploads.has(reference)) return {}
    const endpoint = this.#needs.resolveEndpoint(providerId)
    const upload = this.#uploads.begin({
      ...reference,
      phase: 'hashing',
      completedBytes: 0,
      totalBytes: 0,
      percent: 0,
    })
    try {
      await assertIsGguf(filePath)
      refusePart(filePath)
      const isTaken = !replace && (await isInstalled(endpoint, model, upload.signal))
      if (isTaken) {
        this.#uploads.end(reference)
        return { wouldReplace: nameWithTag(model) }
      }
    } catch (error) {
      this.#uploads.end(reference)
      throw error
    }
    void this.#work(reference, endpoint, filePath, upload)
    return {}
  }

  cancel(providerId: string, model: string): void {
    this.#uploads.cancel(providerId, model)
  }

  active(): UploadProgress[] {
    return this.#uploads.list()
  }

  dispose(): void {
    this.#uploads.cancelAll()
  }

  async #work(
    reference: Pick<UploadProgress, 'providerId' | 'model'>,
    endpoint: OllamaEndpoint,
    filePath: string,
    { signal, report }: ReturnType<Transfers<UploadProgress>['begin']>,
  ): Promise<void> {
    let end: Partial<UploadProgress> = { phase: 'done', percent: 100 }
    try {
      const totalBytes = await readSize(filePath)
      const follow = (phase: UploadProgress['phase']) => {
        let completedBytes = 0
        report({ phase, completedBytes, totalBytes, percent: 0 })
        return (bytes: number) => {
          completedBytes += bytes
          report({ completedBytes, percent: toPercent(completedBytes, totalBytes) })
        }
      }
      const digest = `sha256:${await hashFile(filePath, follow('hashing'), signal)}`
      const path = `/api/blobs/${digest}`
      const { status } = await send(endpoint, path, { method: 'HEAD', signal })
      if (status === 200) {
        report({ phase: 'skipped', completedBytes: totalBytes, percent: 100 })
      } else {
        const content = readPieces(filePath, follow('uploading'), signal)
        try {
          const answer = await send(endpoint, path, { method: 'POST', content, signal })
          if (answer.status !== 200 && answer.status !== 201) throw new Error(await describeRefusal(answer))
          await answer.body?.cancel()
        } finally {
          // Nobody reads on once a server has refused the rest, and the file would stay open.
          await content.return()
        }
      }
      report({ phase: 'creating', completedBytes: totalBytes, percent: 100 })
      await createModel(endpoint, reference.model, digest, signal)
    } catch (error) {
      end = signal.aborted ? { phase: 'cancelled' } : { phase: 'error', error: formatRequestError(error) }
    }
    this.#uploads.end(reference)
    report(end)
    if (end.phase === 'done') this.#needs.modelsChanged({ providerId: reference.providerId })
  }
}

async function assertIsGguf(filePath: string): Promise<void> {
  const file = await open(filePath)
  try {
    const { bytesRead, buffer } = await file.read(Buffer.alloc(GGUF_MAGIC.length), 0, GGUF_MAGIC.length, 0)
    if (buffer.toString('latin1', 0, bytesRead) === GGUF_MAGIC) return
  } finally {
    await file.close()
  }
  const message = `"${filePath}" is not a GGUF file (its first bytes are not "GGUF").`
  throw localizedError(message, 'ollamaRefusal.noGguf', { path: filePath })
}

/** Answers the SHA-256 of a whole file, in hexadecimal. */
async function hashFile(filePath: string, onProgress: (bytes: number) => void, signal: AbortSignal): Promise<string> {
  const hash = createHash('sha256')
  for await (const piece of readPieces(filePath, onProgress, signal)) hash.update(piece)
  return hash.digest('hex')
}

async function* readPieces(filePath: string, onProgress: (bytes: number) => void, signal: AbortSignal) {
  const file = await open(filePath)
  const read = () => {
    // A buffer of its own, since the receiver may hold on to it.
    const reading = file.read(Buffer.allocUnsafeSlow(PIECE_BYTES), 0, PIECE_BYTES)
    // The read may fail before it is awaited.
    reading.catch(() => {})
    return reading
  }
  // The disk works on the next piece while somebody works on this one.
  let next = read()
  try {
    for (;;) {
      signal.throwIfAborted()
      // oxlint-disable-next-line no-await-in-loop
      const { bytesRead, buffer } = await next
      if (bytesRead === 0) return
      next = read()
      yield buffer.subarray(0, bytesRead)
      onProgress(bytesRead)
    }
  } finally {
    await Promise.allSettled([next])
    await file.close()
  }
}

async function readSize(filePath: string): Promise<number> {
  const file = await open(filePath)
  try {
    return (await file.stat()).size
  } finally {
    await file.close()
  }
}

/**
 * Fails for a part such as "qwen-00001-of-00003.gguf". A server makes no model of it, but says so only after it has all
 * of it.
 */
function refusePart(filePath: string): void {
  const name = basename(filePath)
  const count = Number(/-\d{5}-of-(\d{5})\.gguf$/i.exec(name)?.[1] ?? 1)
  if (count === 1) return
  const message = `"${name}" is one of ${count} parts of a model. Ollama needs the whole model in a single file: join them with "llama-gguf-split --merge" first.`
  throw localizedError(message, 'ollamaRefusal.isPart', { name, count })
}

async function isInstalled(endpoint: OllamaEndpoint, model: string, signal: AbortSignal): Promise<boolean> {
  try {
    await ask(endpoint, '/api/show', { method: 'POST', body: { model }, signal })
    return true
  } catch (error) {
    if (error instanceof HttpStatusError && error.status === 404) return false
    throw error
  }
}

async function createModel(
  endpoint: OllamaEndpoint,
  model: string,
  digest: string,
  signal: AbortSignal,
): Promise<void> {
  const body = { model, files: { 'model.gguf': digest } }
  const answer = await send(endpoint, '/api/create', { method: 'POST', body, signal })
  if (!answer.ok) throw new Error(await describeRefusal(answer))
  for await (const line of ndjsonLines(answer.body)) {
    const event = parseJson(line)
    if (isRecord(event) && event.error) throw new Error(formatError(event.error))
  }
}
