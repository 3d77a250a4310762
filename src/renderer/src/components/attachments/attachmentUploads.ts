import { type AttachmentRef, formatError } from '@loomdesk/engine-shared/browser'
import { invoke, isWindows } from '../../ipc/index.ts'
import { getRendererDeviceId, newId, Store } from '../../store/index.ts'
import {
  deleteAttachmentUpload,
  deleteSessionAttachmentUploads,
  listAttachmentUploadSessions,
  loadAttachmentUploads,
  saveAttachmentUpload,
  scopedSessionDraftKey,
} from './uploadJournal.ts'
import {
  attachFile,
  cancelAttachmentUpload,
  deleteAttachment,
  resumeUpload,
  type UploadContext,
} from './uploadProtocol.ts'

/** A file on its way to the session. */
export interface PendingUpload {
  clientId: string
  name: string
  sizeBytes: number
  sentBytes: number
  error: string | null
  cancelling: boolean
}

interface UploadsState {
  pendingUploads: readonly PendingUpload[]
  /** An upload still goes on, or is done and has yet to leave the journal. */
  hasPendingUploads: boolean
  restoringUploads: boolean
  /** Why the journal could not be read, or not be cleaned up. */
  recoveryError: string | null
  /** What could not be cancelled. */
  cancellationError: { name: string; error: string } | null
}

/** Elsewhere, closing the window ends its uploads. */
const hasJournal = isWindows

/** Gets each attachment once, as soon as the main process has it. */
type Complete = (attachment: AttachmentRef) => void

interface Transfer {
  readonly clientId: string
  readonly file: File
  readonly complete: Complete
  sentBytes: number
  error: string | null
  uploadId?: string
  /** The main process has the whole file. */
  attachment?: AttachmentRef
  isDelivered: boolean
  /** "asked" until the journal has it: from then on it will be done, whatever happens to the page. */
  cancelled: 'no' | 'asked' | 'confirmed'
  running?: { abort(): void; ended: Promise<void> }
  /** Settles after the last write into the journal. */
  written: Promise<void>
}

const NO_UPLOADS: UploadsState = Object.freeze({
  pendingUploads: [],
  hasPendingUploads: false,
  restoringUploads: false,
  recoveryError: null,
  cancellationError: null,
})

/**
 * The uploads of one session, from this page. They go on while the person is elsewhere. With a journal, they survive the page
 * as well.
 */
class SessionUploads {
  readonly store = new Store(NO_UPLOADS)
  readonly #context: UploadContext
  readonly #transfers = new Map<string, Transfer>()
  #restoration: 'due' | 'begun' | 'failed' = hasJournal ? 'due' : 'begun'
  #isForgotten = false
  #forgetting: Promise<void> | undefined

  constructor(context: UploadContext) {
    this.#context = context
  }

  addFiles(files: readonly File[], complete: Complete): void {
    for (const file of files) this.#run(this.#add({ clientId: newId(), file, complete }))
  }

  retryUpload(clientId: string): void {
    const transfer = this.#transfers.get(clientId)
    if (transfer && !transfer.running && transfer.cancelled === 'no') this.#run(transfer)
  }

  async cancelPendingUpload(clientId: string): Promise<void> {
    const transfer = this.#transfers.get(clientId)
    if (!transfer || transfer.isDelivered || transfer.cancelled !== 'no') return
    transfer.cancelled = 'asked'
    this.#publish({ cancellationError: null })
    await this.#endCancelled(transfer)
  }

  /** Takes up what an earlier page has left, the first time that somebody asks. */
  restore(complete: Complete): void {
    if (this.#restoration === 'due') void this.#restore(complete)
  }

  retryRecovery(complete: Complete): void {
    this.#publish({ recoveryError: null })
    if (this.#restoration === 'failed') void this.#restore(complete)
    for (const transfer of this.#transfers.values()) if (transfer.isDelivered) void this.#removeDelivered(transfer)
  }

  /** For a session that has gone. When this fails, it can be called again. */
  forget(): Promise<void> {
    this.#forgetting ??= this.#forget().finally(() => (this.#forgetting = undefined))
    return this.#forgetting
  }

  async #forget(): Promise<void> {
    this.#isForgotten = true
    const transfers = [...this.#transfers.values()]
    for (const { running } of transfers) running?.abort()
    this.#transfers.clear()
    this.store.set(NO_UPLOADS)
    await Promise.all(transfers.map(({ written }) => written))
    if (hasJournal) await deleteSessionAttachmentUploads(this.#context)
  }

  async #restore(complete: Complete): Promise<void> {
    this.#restoration = 'begun'
    this.#publish({ restoringUploads: true })
    try {
      const records = await loadAttachmentUploads(this.#context)
      if (this.#isForgotten) return
      for (const { clientId, file, uploadId, attachment, cancelled } of records) {
        if (this.#transfers.has(clientId)) continue
        const left = { clientId, file, uploadId, attachment, complete }
        const transfer = this.#add({ ...left, cancelled: cancelled ? 'confirmed' : 'no' })
        if (cancelled) void this.#endCancelled(transfer)
        else this.#run(transfer)
      }
      this.#publish({ restoringUploads: false })
    } catch (error) {
      this.#restoration = 'failed'
      this.#publish({ restoringUploads: false, recoveryError: formatError(error) })
    }
  }

  #add(given: Pick<Transfer, 'clientId' | 'complete' | 'file'> & Partial<Transfer>): Transfer {
    const transfer: Transfer = {
      sentBytes: 0,
      error: null,
      isDelivered: false,
      cancelled: 'no',
      written: Promise.resolve(),
      ...given,
    }
    this.#transfers.set(transfer.clientId, transfer)
    return transfer
  }

  #run(transfer: Transfer): void {
    const controller = new AbortController()
    transfer.error = null
    transfer.running = { abort: () => controller.abort(), ended: this.#send(transfer, controller.signal) }
    this.#publish()
  }

  async #send(transfer: Transfer, signal: AbortSignal): Promise<void> {
    try {
      // Stored first, so that a reloaded page can resume the upload.
      await this.#save(transfer)
      if (!signal.aborted) transfer.attachment ??= await this.#upload(transfer, signal)
      await this.#save(transfer)
    } catch (error) {
      if (signal.aborted && isCancellation(error)) {
        // The main process holds nothing of it any more.
        transfer.uploadId = undefined
        transfer.attachment = undefined
      } else {
        transfer.error = formatError(error)
      }
    }
    transfer.running = undefined
    if (this.#isForgotten) return
    const { attachment, cancelled, error } = transfer
    if (attachment && cancelled === 'no' && error === null) {
      transfer.isDelivered = true
      transfer.complete(attachment)
      await this.#removeDelivered(transfer)
    }
    this.#publish()
  }

  #upload(transfer: Transfer, signal: AbortSignal): Promise<AttachmentRef> {
    const { file, uploadId } = transfer
    const onProgress = (sentBytes: number) => {
      transfer.sentBytes = sentBytes
      this.#publish()
    }
    if (uploadId !== undefined) return resumeUpload(file, uploadId, this.#context, { signal, onProgress })
    return attachFile(file, this.#context, {
      signal,
      onProgress,
      onUploadStarted: (begun) => {
        transfer.uploadId = begun
        return this.#save(transfer)
      },
      // Kept, so that a cancellation whose deletion has failed can be repeated.
      onAcknowledged: (attachment) => void (transfer.attachment = attachment),
    })
  }

  async #endCancelled(transfer: Transfer): Promise<void> {
    try {
      await this.#save(transfer)
      transfer.cancelled = 'confirmed'
      this.#publish()
      transfer.running?.abort()
      await transfer.running?.ended
      await this.#release(transfer)
      await this.#remove(transfer)
    } catch (error) {
      transfer.cancelled = 'no'
      transfer.error = formatError(error)
      this.#publish({ cancellationError: { name: transfer.file.name, error: transfer.error } })
    }
  }

  /** Removes what the main process holds of a transfer that no longer runs. */
  async #release({ uploadId, attachment }: Transfer): Promise<void> {
    if (attachment) {
      await deleteAttachment(attachment)
    } else if (uploadId !== undefined) {
      await cancelAttachmentUpload(uploadId, this.#context.sessionId)
    }
  }

  async #removeDelivered(transfer: Transfer): Promise<void> {
    this.#publish()
    try {
      await this.#remove(transfer)
    } catch (error) {
      this.#publish({ recoveryError: formatError(error) })
    }
  }

  async #remove(transfer: Transfer): Promise<void> {
    await this.#write(transfer, () => deleteAttachmentUpload(transfer.clientId))
    this.#transfers.delete(transfer.clientId)
    this.#publish()
  }

  #save(transfer: Transfer): Promise<void> {
    return this.#write(transfer, () => {
      const { clientId, file, uploadId, attachment, cancelled } = transfer
      const draftKey = scopedSessionDraftKey(this.#context)
      const record = { clientId, draftKey, ...this.#context, file, uploadId, attachment }
      return saveAttachmentUpload({ ...record, cancelled: cancelled !== 'no' })
    })
  }

  /** Writes to the journal one after the other, so that a late answer never takes a cancellation back. */
  #write(transfer: Transfer, write: () => Promise<void>): Promise<void> {
    if (!hasJournal) return Promise.resolve()
    const writing = transfer.written.then(() => (this.#isForgotten ? undefined : write()))
    transfer.written = writing.catch(() => {})
    return writing
  }

  #publish(change: Partial<UploadsState> = {}): void {
    if (this.#isForgotten) return
    const transfers = [...this.#transfers.values()]
    this.store.set({
      ...this.store.getState(),
      ...change,
      hasPendingUploads: transfers.length > 0,
      pendingUploads: transfers.filter(isShown).map(describe),
    })
  }
}

function isShown({ isDelivered, cancelled }: Transfer): boolean {
  return !isDelivered && cancelled !== 'confirmed'
}

function describe({ clientId, file, sentBytes, error, cancelled }: Transfer): PendingUpload {
  const { name, size: sizeBytes } = file
  return { clientId, name, sizeBytes, sentBytes, error, cancelling: cancelled === 'asked' }
}

function isCancellation(error: unknown): boolean {
  return error instanceof DOMException && error.name === 'AbortError'
}

const bySession = new Map<string, SessionUploads>()

export function uploadsOf(sessionId: string): SessionUploads {
  let uploads = bySession.get(sessionId)
  if (!uploads) {
    uploads = new SessionUploads({ sessionId, deviceId: getRendererDeviceId() })
    bySession.set(sessionId, uploads)
  }
  return uploads
}

/** Drops all uploads of a session that has gone. */
export function forgetSessionAttachmentUploads(sessionId: string): Promise<void> {
  return uploadsOf(sessionId).forget()
}

/** Drops the uploads that an earlier page has left for sessions which have gone since. */
export async function reconcileAttachmentUploadSessions(): Promise<void> {
  if (!hasJournal) return
  // Read first: a session that is created meanwhile would look missing.
  const uploading = await listAttachmentUploadSessions(getRendererDeviceId())
  if (uploading.length === 0) return
  const sessions = new Set((await invoke('session:list', { includeArchived: true })).map(({ id }) => id))
  await Promise.all(uploading.filter((id) => !sessions.has(id)).map(forgetSessionAttachmentUploads))
}
