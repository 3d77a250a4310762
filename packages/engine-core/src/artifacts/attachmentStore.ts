/*
 * Takes content for a session, examines it, replaces secrets in texts and hands the result to
 * `SessionFiles` with a manifest that describes it. `stage` goes through the content once to judge
 * it, and twice more when it is a text with secrets: to measure the redacted form and to store it.
 * An attachment starts as temporary with an expiry, which `promote` takes away and
 * `cleanupExpired` acts on. Later calls for one attachment go through `#require`, which checks id
 * and session, and those for a device also through `#readOwned`. The class keeps no state between
 * calls, since the manifests hold it.
 */
import { isUtf8 } from 'node:buffer'
import { createHash, randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { type AttachmentRef, isPicture } from '@loomdesk/engine-shared'
import { z } from 'zod'
import { findExtension } from './mediaTypes.ts'
import { redactBytes } from './redactText.ts'
import type { SessionFiles } from './sessionFiles.ts'
import { HEAD_BYTES, sniffMime } from './sniffMime.ts'
import { readPieces } from './storedText.ts'

/**
 * The 36 characters of a UUID fit. Dots and slashes do not, so an id that passes stays a single
 * name when file names are built from it.
 */
const ATTACHMENT_ID = /^att_[A-Za-z\d-]{10,80}$/

/**
 * The mapped type ties the schema to `AttachmentRef`: a field added there without a schema here
 * fails the type check.
 */
export const attachmentRefSchema: z.ZodObject<{ [Field in keyof AttachmentRef]: z.ZodType<AttachmentRef[Field]> }> =
  z.object({
    attachmentId: z.string(),
    deviceId: z.string(),
    sessionId: z.string(),
    name: z.string(),
    mimeType: z.string(),
    sizeBytes: z.number(),
    checksum: z.string(),
    redactionState: z.enum(['not-needed', 'redacted']),
    lifecycle: z.enum(['temporary', 'promoted']),
  })

/**
 * What is stored beside the content. The added fields are for the store alone, and `toRef` drops
 * them.
 */
const manifestSchema = attachmentRefSchema.extend({
  createdAt: z.number(),
  expiresAt: z.number().optional(),
  contentFile: z.string(),
})
type Attachment = z.infer<typeof manifestSchema>

interface AttachmentLimits {
  maxBytes: number
  maxImageBytes: number
  /** How long an attachment waits for the message that it is sent with. */
  temporaryTtlMs: number
}

/** What somebody gives to a session. */
export interface NewAttachment {
  sessionId: string
  /** Its owner. */
  deviceId: string
  name?: string
  /** The media type that the sender claims. */
  declaredMime?: string
}

interface AttachmentContent {
  /** Bytes, or the path of a file among those of the sessions, which becomes the attachment. */
  content: Uint8Array | string
  /** The expected SHA-256 of the content. */
  checksum?: string
}

interface Needs {
  files: SessionFiles
  limits: AttachmentLimits
  /** What must not stand in texts that agents read. */
  listSecrets(): readonly string[]
  now(): number
}

/** Keeps the files that people attach to their messages. Whoever calls it holds the session. */
export class AttachmentStore {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /**
   * All checks come before `files.add`, so content that is refused here is never handed over for
   * storage.
   */
  async stage({
    sessionId,
    deviceId,
    name,
    declaredMime,
    content,
    checksum,
  }: AttachmentContent & NewAttachment): Promise<AttachmentRef> {
    const { files, limits, listSecrets, now } = this.#needs
    // One list serves all passes. If it changed between them, the stored bytes could differ from
    // the size and checksum in the manifest.
    const secrets = listSecrets()
    const given = await examine(read(content), secrets)
    // Compared with the content as it was sent, before redaction, since that is what the sender
    // has hashed.
    if (checksum !== undefined && given.checksum !== checksum) throw new Error('Attachment upload checksum mismatch')
    // Only size and checksum are used from this second pass. "My key is sk-secret." has 20 bytes,
    // but with `[REDACTED]` in place of the 9 of the secret, 21 are stored.
    const stored = given.hasSecrets ? await examine(redactPieces(read(content), secrets), []) : given

    const mimeType = sniffMime(given.head, given.isText, declaredMime)
    const maxBytes = isPicture({ mimeType }) ? limits.maxImageBytes : limits.maxBytes
    // Counts the bytes as sent, not as stored. Content of exactly `maxBytes` still passes.
    if (given.sizeBytes > maxBytes) throw new Error(`Attachment exceeds the limit of ${maxBytes} bytes`)
    const extension = findExtension(mimeType)
    if (extension === undefined) throw new Error(`Unsupported attachment MIME type: ${mimeType}`)
    const attachmentId = `att_${randomUUID()}`
    const createdAt = now()
    const attachment: Attachment = {
      attachmentId,
      deviceId,
      sessionId,
      name: name ?? `attachment.${extension}`,
      mimeType,
      sizeBytes: stored.sizeBytes,
      checksum: stored.checksum,
      redactionState: given.hasSecrets ? 'redacted' : 'not-needed',
      lifecycle: 'temporary',
      createdAt,
      expiresAt: createdAt + limits.temporaryTtlMs,
      contentFile: `${attachmentId}.${extension}`,
    }
    // A generator can be consumed only once, so the redacted pieces are made anew here. Without
    // secrets the content goes on as it was given, either bytes or a path.
    await files.add(attachmentId, attachment, given.hasSecrets ? redactPieces(read(content), secrets) : content)
    return toRef(attachment)
  }

  /** Keeps attachments for as long as their session, since they go with a message. */
  async promote(sessionId: string, deviceId: string, attachmentIds: readonly string[]): Promise<AttachmentRef[]> {
    const promoted: AttachmentRef[] = []
    // One after another: an id that is refused ends the call, while those before it are already
    // promoted.
    for (const attachmentId of attachmentIds) {
      // Without `expiresAt` and with the new lifecycle, `cleanupExpired` passes it over. Promoting
      // it again writes the same manifest.
      const { expiresAt: _, ...attachment } = await this.#readOwned(sessionId, deviceId, attachmentId)
      const kept: Attachment = { ...attachment, lifecycle: 'promoted' }
      this.#needs.files.writeManifest(attachmentId, kept)
      promoted.push(toRef(kept))
    }
    return promoted
  }

  async remove(sessionId: string, deviceId: string, attachmentId: string): Promise<void> {
    // The argument is resolved first, so a foreign or unknown attachment throws before anything is
    // removed.
    await this.#needs.files.remove(attachmentId, await this.#readOwned(sessionId, deviceId, attachmentId))
  }

  async readOwnedDataUrl(
    sessionId: string,
    deviceId: string,
    attachmentId: string,
  ): Promise<{ dataUrl: string; ref: AttachmentRef }> {
    const attachment = await this.#readOwned(sessionId, deviceId, attachmentId)
    const path = await this.#needs.files.locateContent(attachmentId, attachment)
    // The whole file is held in memory, and base64 makes it a third larger.
    return { dataUrl: `data:${attachment.mimeType};base64,${await readFile(path, 'base64')}`, ref: toRef(attachment) }
  }

  async readOwned(sessionId: string, deviceId: string, attachmentId: string): Promise<AttachmentRef> {
    return toRef(await this.#readOwned(sessionId, deviceId, attachmentId))
  }

  /** For the agent of the session, which may read whatever it was given there. */
  async locate(sessionId: string, attachmentId: string): Promise<{ ref: AttachmentRef; path: string }> {
    const attachment = await this.#require(sessionId, attachmentId)
    return { ref: toRef(attachment), path: await this.#needs.files.locateContent(attachmentId, attachment) }
  }

  /** Whichever device has sent them. */
  async listForSession(sessionId: string): Promise<AttachmentRef[]> {
    return [...(await this.#list(sessionId)).values()].map(toRef)
  }

  /** Removes what has waited too long for its message, and answers how many attachments that were. */
  async cleanupExpired(sessionId: string, now = this.#needs.now()): Promise<number> {
    // The end of the wait counts as expired: staged at 0 with a wait of 30 days, an attachment
    // goes when `now` is exactly 30 days.
    const expired = [...(await this.#list(sessionId))].filter(
      ([, { lifecycle, expiresAt }]) => lifecycle === 'temporary' && expiresAt !== undefined && expiresAt <= now,
    )
    for (const [id, attachment] of expired) await this.#needs.files.remove(id, attachment)
    return expired.length
  }

  #list(sessionId: string): Promise<Map<string, Attachment>> {
    return this.#needs.files.listManifests(sessionId, ATTACHMENT_ID, manifestSchema)
  }

  async #readOwned(sessionId: string, deviceId: string, attachmentId: string): Promise<Attachment> {
    const attachment = await this.#require(sessionId, attachmentId)
    if (attachment.deviceId !== deviceId) throw new Error('Attachment ownership violation')
    return attachment
  }

  async #require(sessionId: string, attachmentId: string): Promise<Attachment> {
    // Comes before the id reaches `SessionFiles`, so that a malformed one is never looked up.
    if (!ATTACHMENT_ID.test(attachmentId)) throw new Error('Invalid attachment id')
    const attachment = await this.#needs.files.readManifest(sessionId, attachmentId, manifestSchema)
    if (!attachment) throw new Error('Attachment not found')
    if (attachment.sessionId !== sessionId) throw new Error('Attachment ownership violation')
    return attachment
  }
}

/** In pieces that end between lines, or secrets could be cut in two. */
async function* read(content: Uint8Array | string): AsyncGenerator<Uint8Array, void, void> {
  if (typeof content === 'string') yield* readPieces(content)
  else yield content
}

interface Examination {
  head: Buffer
  isText: boolean
  hasSecrets: boolean
  sizeBytes: number
  checksum: string
}

async function examine(pieces: AsyncIterable<Uint8Array>, secrets: readonly string[]): Promise<Examination> {
  const hash = createHash('sha256')
  let head: Buffer = Buffer.alloc(0)
  let sizeBytes = 0
  let isText = true
  let hasSecrets = false
  for await (const piece of pieces) {
    hash.update(piece)
    // Pieces can be short, so the head grows over several of them. It may end up longer than
    // `HEAD_BYTES`, but stays below twice that.
    if (head.length < HEAD_BYTES) head = Buffer.concat([head, piece.subarray(0, HEAD_BYTES)])
    sizeBytes += piece.length
    // Once a piece is not UTF-8 this stays false, and the search for secrets is skipped for the
    // rest.
    isText &&= isUtf8(piece)
    hasSecrets ||= isText && redactBytes(piece, secrets).isRedacted
  }
  // Empty content has no piece that could fail the check, yet does not count as text.
  isText &&= sizeBytes > 0
  // A match in an early piece counts only if all later ones are text too, so a binary file keeps
  // its bytes.
  return { head, isText, hasSecrets: hasSecrets && isText, sizeBytes, checksum: hash.digest('hex') }
}

async function* redactPieces(
  pieces: AsyncIterable<Uint8Array>,
  secrets: readonly string[],
): AsyncGenerator<Uint8Array, void, void> {
  for await (const piece of pieces) yield redactBytes(piece, secrets).bytes
}

function toRef(attachment: Attachment): AttachmentRef {
  // Whatever else is added to the manifest for the store alone has to be taken out here too, or
  // the rest pattern hands it on.
  const { createdAt: _, expiresAt: _expiry, contentFile: _file, ...ref } = attachment
  return ref
}
