import { execFile } from 'node:child_process'
import { createHash, verify } from 'node:crypto'
import { accessSync, constants, createWriteStream, existsSync } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { promisify } from 'node:util'
import { type Installation, readRelease } from '@loomdesk/desktop-shell/installation'
import { parseJson } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import { z } from 'zod'

/** What the feed answers for each kind of machine. Nothing in it is trusted: the archive has to prove itself. */
const FeedAnswer = z.object({
  version: z.string(),
  /** The archive's address, seen from that of this answer. */
  archive: z.string(),
  /** The size of the archive in bytes. */
  size: z.int().min(1),
  /** The signature of the archive's SHA-512 digest, in base64, by the key of whoever packages the application. */
  signature: z.base64(),
})
export interface Offer extends z.infer<typeof FeedAnswer> {
  url: string
}

const MAX_ANSWER_BYTES = 64 * 1024

/** Brings new versions into an installation, beside the one that runs. */
export class AutoUpdater {
  readonly #installation: Installation
  readonly #closing = new AbortController()

  constructor(installation: Installation) {
    this.#installation = installation
  }

  /** Answers the newest release for this machine, which may be the running one. */
  async findRelease(feedUrl: string): Promise<Offer> {
    const url = new URL(feedUrl)
    url.pathname = `${url.pathname.replace(/\/+$/, '')}/${this.#installation.release.platform}.json`
    const chunks: Uint8Array[] = []
    for await (const chunk of this.#fetch(url.href, MAX_ANSWER_BYTES)) chunks.push(chunk)
    const answer = FeedAnswer.safeParse(parseJson(Buffer.concat(chunks).toString()))
    const archive = answer.success ? URL.parse(answer.data.archive, url.href) : null
    if (!answer.success || !archive) {
      throw localizedError('The release feed cannot be understood.', 'updates.feedUnreadable', undefined, answer.error)
    }
    return { ...answer.data, url: archive.href }
  }

  /** Whether a version lies there, ready to be started. */
  has(version: string): boolean {
    return existsSync(join(this.#installation.versionsDir, version))
  }

  /** Puts the release beside the running one, if it is what the feed says. Nothing runs from it yet. */
  async download(offer: Offer, onProgress: (percent: number) => void): Promise<void> {
    const { versionsDir, release: own } = this.#installation
    refuseUnwritable(versionsDir)
    // On the same disk, so that the whole version appears in one step.
    const folder = join(versionsDir, `.incoming-${process.pid}`)
    try {
      await rm(folder, { recursive: true, force: true })
      await mkdir(folder)
      const digest = await this.#save(offer, join(folder, 'archive'), onProgress)
      if (!verify(null, digest, own.publicKey, Buffer.from(offer.signature, 'base64'))) throw notGenuine()
      // Every system that the application runs on brings this program. It keeps what it unpacks inside of the folder.
      const options = { cwd: folder, signal: this.#closing.signal, windowsHide: true }
      await promisify(execFile)('tar', ['-xzf', 'archive'], options)
      const { version } = offer
      const unpacked = join(folder, 'LoomDesk', 'versions', version)
      const release = readRelease(unpacked)
      // An old release is signed as well, and the feed could offer it under a new number.
      if (release?.version !== version || release.platform !== own.platform) throw notGenuine()
      await rename(unpacked, join(versionsDir, version)).catch((error: unknown) => {
        // Another process has unpacked the same version already.
        if (!this.has(version)) throw error
      })
    } finally {
      await rm(folder, { recursive: true, force: true, maxRetries: 5 })
    }
  }

  dispose(): void {
    this.#closing.abort()
  }

  async #save(offer: Offer, path: string, onProgress: (percent: number) => void): Promise<Buffer> {
    const hash = createHash('sha512')
    let received = 0
    const follow = async function* (chunks: AsyncIterable<Uint8Array>) {
      for await (const chunk of chunks) {
        hash.update(chunk)
        received += chunk.length
        onProgress(Math.floor((100 * received) / offer.size))
        yield chunk
      }
    }
    await pipeline(this.#fetch(offer.url, offer.size), follow, createWriteStream(path))
    return hash.digest()
  }

  /** Answers no more than `maxBytes`: whoever reads it finds out that something is missing. */
  async *#fetch(url: string, maxBytes: number): AsyncGenerator<Uint8Array> {
    const response = await fetch(url, { signal: this.#closing.signal }).catch(failUnreachable)
    if (!response.ok || !response.body) {
      await response.body?.cancel()
      const { status } = response
      throw localizedError(`The release feed answers with an error (${status}).`, 'updates.feedFailed', { status })
    }
    let received = 0
    try {
      for await (const chunk of response.body) {
        received += chunk.length
        if (received > maxBytes) return
        yield chunk
      }
    } catch (error) {
      failUnreachable(error)
    }
  }
}

function failUnreachable(error: unknown): never {
  throw localizedError('The release feed cannot be reached.', 'updates.unreachable', undefined, error)
}

function refuseUnwritable(folder: string): void {
  try {
    accessSync(folder, constants.W_OK)
  } catch (error) {
    const message = `LoomDesk may not write to ${folder}, where it is installed.`
    throw localizedError(message, 'updates.unwritable', { folder }, error)
  }
}

function notGenuine(): Error {
  return localizedError('The new version is damaged or not genuine, and was thrown away.', 'updates.notGenuine')
}
