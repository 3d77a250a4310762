import { hash } from 'node:crypto'
import type { SessionFiles } from '@loomdesk/engine-core/artifacts'
import type { ImageBlock } from '@loomdesk/engine-shared'
import { createDurableDirectory } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'

const DescriptionRecord = z.object({ sessionId: z.string(), text: z.string() })

type Describe = (sessionId: string, picture: ImageBlock, signal?: AbortSignal) => Promise<string>

/**
 * What pictures show, in words. Each picture of a conversation is looked at once, also over restarts: another text for it
 * would have the provider read the whole conversation anew.
 */
export class PictureDescriptions {
  readonly #files: SessionFiles
  readonly #describe: Describe
  readonly #asked = new Map<string, { text: Promise<string>; signal: AbortSignal | undefined }>()

  constructor(files: SessionFiles, describe: Describe) {
    this.#files = files
    this.#describe = describe
  }

  async read(sessionId: string, picture: ImageBlock, signal?: AbortSignal): Promise<string> {
    const id = `picture_${hash('sha256', picture.data)}`
    const key = `${sessionId}/${id}`
    const known = this.#asked.get(key)
    if (known) {
      return known.text.catch((error: unknown) => {
        // The description was requested by a call that was aborted. This one asks anew.
        if (known.signal?.aborted) return this.read(sessionId, picture, signal)
        throw error
      })
    }
    const text = this.#read(sessionId, id, picture, signal).finally(() => this.#asked.delete(key))
    this.#asked.set(key, { text, signal })
    return text
  }

  async #read(sessionId: string, id: string, picture: ImageBlock, signal?: AbortSignal): Promise<string> {
    const kept = await this.#files.readManifest(sessionId, id, DescriptionRecord)
    if (kept) return kept.text
    const text = await this.#describe(sessionId, picture, signal)
    const record: z.infer<typeof DescriptionRecord> = { sessionId, text }
    createDurableDirectory(this.#files.toolArtifactsDir(sessionId))
    this.#files.writeRecord(id, record)
    return text
  }
}
