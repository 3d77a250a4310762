/*
 * Has the application pull a model from an Ollama server that the test runs itself, and checks at
 * the end that the model has arrived.
 */
import { vi } from 'vitest'
import { startOllamaServer } from '../../support/ollama/index.ts'
import type { Place } from './place.ts'
import type { Undertaking } from './undertaking.ts'

const MODEL = 'qwen3:8b'

/** A model that a person has asked for is there in the end, however often the application was away meanwhile. */
export class ModelDownload implements Undertaking {
  readonly sessionIds: readonly string[] = []
  #server: Awaited<ReturnType<typeof startOllamaServer>> | undefined
  #hasBegun = false

  async begin({ ask }: Place): Promise<void> {
    this.#server = await startOllamaServer({ downloadMs: 1_500 })
    const server = { type: 'ollama', name: 'Workshop', baseUrl: this.#server.url } as const
    const { id: providerId } = await ask('provider:upsert', server)
    await ask('ollama:pull', { providerId, model: MODEL })
    // Set only once the pull was accepted. If begin fails earlier, finish expects nothing.
    this.#hasBegun = true
  }

  async finish({ ask }: Place): Promise<string[]> {
    if (!this.#hasBegun) return []
    // The server must have the model, and the application must have no pull left open.
    const isThere = async () => this.#server!.installed.has(MODEL) && (await ask('ollama:pulls')).length === 0
    // Running out of time rejects, which becomes false here, so that finish can report how far the
    // pull came.
    const hasEnded = await vi.waitUntil(isThere, { timeout: 60_000, interval: 100 }).catch(() => false)
    return hasEnded ? [] : [`A download has come no further than ${JSON.stringify(await ask('ollama:pulls'))}`]
  }

  async dispose(): Promise<void> {
    await this.#server?.stop()
  }
}
