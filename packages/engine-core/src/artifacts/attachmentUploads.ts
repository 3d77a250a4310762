/*
 * Collects a file chunk by chunk in a part file and keeps a record of how far it is, until
 * `complete` gives the whole to `AttachmentStore.stage`. Every call for one upload goes through
 * `#find`, which checks id and owner and compares the record with the part. Each change goes
 * through `#write`, which raises the revision, and callers name the revision they know so that two
 * of them cannot both go on from the same point. Bytes are written before the record that counts
 * them, so after a crash the part may be longer than recorded, and the chunk is sent again.
 * Repeated calls are answered from the record where they can be.
 */
import { hash } from 'node:crypto'
import { open, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { AttachmentRef, AttachmentUpload } from '@loomdesk/engine-shared'
import { createDurableDirectory, writeAllSync } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import { type AttachmentStore, attachmentRefSchema, type NewAttachment } from './attachmentStore.ts'
import type { SessionFiles } from './sessionFiles.ts'

const UPLOAD_ID = /^upl_[A-Za-z\d-]{8,80}$/
/**
 * Has to match what `recordId` builds from an id that `UPLOAD_ID` accepts, or `#list` would miss
 * the records.
 */
const RECORD_ID = /^upl_[A-Za-z\d-]{8,80}\.upload$/

/** An upload that rests for so long is given up, and the file has to be sent anew. */
const IDLE_MS = 24 * 60 * 60_000

const recordSchema = z.object({
  uploadId: z.string(),
  sessionId: z.string(),
  deviceId: z.string(),
  name: z.string().optional(),
  declaredMime: z.string().optional(),
  totalBytes: z.number(),
  checksum: z.string(),
  receivedBytes: z.number(),
  state: z.enum(['uploading', 'completed', 'aborted']),
  revision: z.number(),
  attachment: attachmentRefSchema.optional(),
  updatedAt: z.number(),
})
type UploadRecord = z.infer<typeof recordSchema>

interface UploadLimits {
  maxBytes: number
  maxChunkBytes: number
  /** Of one device in one session. */
  maxActiveUploadsPerOwner: number
  /**
   * Sums the declared sizes of open uploads, not the bytes that have arrived.
   */
  maxPendingUploadBytesPerOwner: number
}

interface Needs {
  files: SessionFiles
  attachments: AttachmentStore
  limits: UploadLimits
  now(): number
}

interface UploadOwner {
  sessionId: string
  deviceId: string
  uploadId: string
}

interface UploadChange extends UploadOwner {
  /**
   * The revision from the last answer that the caller has seen.
   */
  expectedRevision: number
}

interface UploadChunk extends UploadChange {
  offset: number
  content: Uint8Array
  /** The SHA-256 of the content. */
  checksum: string
}

/**
 * Takes large files in pieces, and goes on after a lost connection or a crash of either side. Whoever calls it holds the
 * session.
 */
export class AttachmentUploads {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Answers how far it is when it has begun before. */
  async start(
    upload: NewAttachment & UploadOwner & Pick<UploadRecord, 'checksum' | 'totalBytes'>,
  ): Promise<AttachmentUpload> {
    const { totalBytes, checksum } = upload
    const begun = await this.#find(upload)
    if (begun) {
      // Size and checksum together stand for the file. A completed or aborted upload is answered
      // as well, so its id cannot begin anew while the record exists.
      if (begun.totalBytes === totalBytes && begun.checksum === checksum) return toStatus(begun)
      throw new Error('Attachment upload has begun with another file')
    }
    await this.#requireRoom(upload)
    const part = this.#locatePart(upload)
    createDurableDirectory(dirname(part))
    // Written before the record, so that a record never stands without its part having been made.
    // A part left from an earlier attempt is emptied.
    await writeFile(part, '', { mode: 0o600 })
    // `#write` adds one, so a new upload is answered with revision 1.
    return this.#write({ ...upload, receivedBytes: 0, state: 'uploading', revision: 0 })
  }

  async append({ offset, content, checksum, expectedRevision, ...owner }: UploadChunk): Promise<AttachmentUpload> {
    const record = await this.#require(owner)
    const { receivedBytes, totalBytes } = record
    requireOpen(record)
    if (content.length === 0 || content.length > this.#needs.limits.maxChunkBytes) {
      throw new Error('Attachment upload chunk exceeds the chunk quota')
    }
    // Compared with lowercase hex, so the same digest in capitals does not match.
    if (hash('sha256', content) !== checksum) throw new Error('Attachment upload chunk checksum mismatch')
    // Comes before the revision check on purpose: a sender that has lost the answer repeats its
    // chunk with the old revision. With 10 bytes received at revision 2, the chunk from offset 0
    // sent again with revision 1 gets the current status.
    if (offset < receivedBytes) {
      if (await this.#holds(record, offset, content)) return toStatus(record)
      throw new Error('Attachment upload chunk overlaps different bytes')
    }
    requireRevision(record, expectedRevision)
    // A gap would leave bytes in the part that nobody has sent, while `receivedBytes` counted them
    // as received.
    if (offset > receivedBytes) throw new Error('Attachment upload offset is not contiguous')
    if (offset + content.length > totalBytes) throw new Error('Attachment upload exceeds declared size')

    // `r+` writes into the existing file without emptying it, so the earlier chunks stay.
    const part = await open(this.#locatePart(record), 'r+')
    try {
      // After a crash before the record was written, the same bytes come again.
      writeAllSync(part.fd, content, offset)
    } finally {
      await part.close()
    }
    // Only after the bytes are written. In the other order, a crash could leave a record that
    // counts bytes that the part does not have.
    return this.#write({ ...record, receivedBytes: offset + content.length })
  }

  async complete({ expectedRevision, ...owner }: UploadChange): Promise<AttachmentRef> {
    const record = await this.#require(owner)
    // Comes before the other checks, so that a repeated call gets the same attachment even though
    // completion has raised the revision.
    if (record.attachment) return record.attachment
    requireOpen(record)
    requireRevision(record, expectedRevision)
    if (record.receivedBytes < record.totalBytes) throw new Error('Attachment upload is incomplete')
    const part = this.#locatePart(record)
    // The record brings the checksum of the whole file, which `stage` verifies. If it throws, the
    // record is unchanged and the upload still counts as open.
    const attachment = await this.#needs.attachments.stage({ ...record, content: part })
    this.#write({ ...record, state: 'completed', attachment })
    // The record is written first, so a repeated call after a crash at this point is answered from
    // it. With `force`, a part that is already gone is no error.
    await rm(part, { force: true })
    return attachment
  }

  async abort({ expectedRevision, ...owner }: UploadChange): Promise<AttachmentUpload> {
    const record = await this.#require(owner)
    // What has ended is answered as it is, whatever revision the caller names. A completed upload
    // therefore stays completed.
    if (record.state !== 'uploading') return toStatus(record)
    requireRevision(record, expectedRevision)
    await rm(this.#locatePart(record), { force: true })
    return this.#write({ ...record, state: 'aborted' })
  }

  /** Answers nothing for one that has never begun. */
  async readStatus(owner: UploadOwner): Promise<AttachmentUpload | undefined> {
    const record = await this.#find(owner)
    return record && toStatus(record)
  }

  /** What a device has begun to send to a session, whatever came of it. */
  async uploadsForOwner({ sessionId, deviceId }: Omit<UploadOwner, 'uploadId'>): Promise<AttachmentUpload[]> {
    return (await this.#list(sessionId)).filter((record) => record.deviceId === deviceId).map(toStatus)
  }

  /** Removes the uploads that have rested for `IDLE_MS`. */
  async cleanupIdle(sessionId: string): Promise<void> {
    const oldest = this.#needs.now() - IDLE_MS
    // Takes records of every state and from all devices of the session. Attachments made from
    // completed uploads are not touched.
    for (const record of (await this.#list(sessionId)).filter(({ updatedAt }) => updatedAt < oldest)) {
      await rm(this.#locatePart(record), { force: true })
      // The record goes last: if the work stops in between, the next cleanup still finds it by its
      // record.
      await this.#needs.files.removeManifest(sessionId, recordId(record))
    }
  }

  async #requireRoom({ sessionId, deviceId, totalBytes }: Pick<UploadRecord, 'deviceId' | 'sessionId' | 'totalBytes'>) {
    const { maxBytes, maxActiveUploadsPerOwner, maxPendingUploadBytesPerOwner } = this.#needs.limits
    if (totalBytes > maxBytes) throw new Error(`Attachment exceeds the limit of ${maxBytes} bytes`)
    // Comes first, so that abandoned uploads do not take up room.
    await this.cleanupIdle(sessionId)
    const own = (await this.uploadsForOwner({ sessionId, deviceId })).filter(({ state }) => state === 'uploading')
    // Starts from the size of the new upload. With 100 bytes open and a limit of 150, another 60
    // make 160 and are refused.
    const pendingBytes = own.reduce((sum, record) => sum + record.totalBytes, totalBytes)
    if (own.length >= maxActiveUploadsPerOwner || pendingBytes > maxPendingUploadBytesPerOwner) {
      throw new Error('Too many attachment uploads are under way in this session')
    }
  }

  async #list(sessionId: string): Promise<UploadRecord[]> {
    return [...(await this.#needs.files.listManifests(sessionId, RECORD_ID, recordSchema)).values()]
  }

  async #require(owner: UploadOwner): Promise<UploadRecord> {
    const record = await this.#find(owner)
    if (!record) throw new Error('Attachment upload not found')
    return record
  }

  async #find({ sessionId, deviceId, uploadId }: UploadOwner): Promise<UploadRecord | undefined> {
    if (!UPLOAD_ID.test(uploadId)) throw new Error('Invalid attachment upload id')
    const read = this.#needs.files.readManifest(sessionId, recordId({ uploadId }), recordSchema)
    // A record that cannot be read counts as an upload that has never begun.
    const record = await read.catch(() => undefined)
    if (!record) return undefined
    if (record.sessionId !== sessionId || record.deviceId !== deviceId) {
      throw new Error('Attachment upload ownership violation')
    }
    // A power failure has taken some of it. The file is sent anew.
    const isDamaged = record.state === 'uploading' && (await sizeOf(this.#locatePart(record))) < record.receivedBytes
    return isDamaged ? undefined : record
  }

  #write(record: Omit<UploadRecord, 'updatedAt'>): AttachmentUpload {
    // The new `updatedAt` also restarts the time after which `cleanupIdle` removes the upload.
    const changed = { ...record, revision: record.revision + 1, updatedAt: this.#needs.now() }
    this.#needs.files.writeRecord(recordId(record), changed)
    return toStatus(changed)
  }

  async #holds(record: UploadRecord, offset: number, content: Uint8Array): Promise<boolean> {
    const part = await open(this.#locatePart(record))
    try {
      const { buffer, bytesRead } = await part.read(Buffer.alloc(content.length), 0, content.length, offset)
      // A chunk that reaches past the end of the part gives a short read, and counts as different.
      return bytesRead === content.length && buffer.equals(content)
    } finally {
      await part.close()
    }
  }

  #locatePart({ sessionId, uploadId }: Pick<UploadRecord, 'sessionId' | 'uploadId'>): string {
    return join(this.#needs.files.toolArtifactsDir(sessionId), `${uploadId}.part`)
  }
}

async function sizeOf(path: string): Promise<number> {
  // A missing file counts as empty, so `#find` sees a part that is gone as shorter than any bytes
  // received.
  return (await stat(path).catch(() => undefined))?.size ?? 0
}

function recordId({ uploadId }: Pick<UploadRecord, 'uploadId'>): string {
  return `${uploadId}.upload`
}

function requireOpen({ state }: UploadRecord): void {
  if (state !== 'uploading') throw new Error(`Attachment upload is ${state}`)
}

function requireRevision({ revision }: UploadRecord, expected: number): void {
  if (revision === expected) return
  throw new Error(`Attachment upload revision conflict: expected ${expected}, current ${revision}`)
}

function toStatus(record: UploadRecord): AttachmentUpload {
  // The name, the claimed type and the time of the last change stay in the record.
  const { updatedAt: _, name: _name, declaredMime: _declared, ...status } = record
  return status
}
