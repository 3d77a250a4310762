import { type AttachmentRef, type AttachmentUpload, raceWithAbort } from '@loomdesk/engine-shared/browser'
import { ATTACHMENT_CHUNK_BYTES } from '@loomdesk/ipc/constants/attachment'
import { i18n } from '../../i18n/index.ts'
import { getDroppedFilePath, invoke, Refusal } from '../../ipc/index.ts'
import { newId } from '../../store/index.ts'
import { encodeBase64 } from '../ui/base64.ts'
import { digest } from './digest.ts'
import { readChecksum } from './readChecksum.ts'

/** A file of this size or less goes to the main process in one call. */
const STAGE_THRESHOLD_BYTES = 512 * 1024

export interface UploadContext {
  sessionId: string
  /** This page's. */
  deviceId: string
}

export interface UploadOptions {
  signal?: AbortSignal
  onProgress?(sentBytes: number): void
  /** Nothing is sent before it has settled, and nothing at all when it fails. */
  onUploadStarted?(uploadId: string): Promise<void>
  /** The main process has the whole of a small file, also when it was cancelled meanwhile. */
  onAcknowledged?(attachment: AttachmentRef): void
}

/** Gives the session a file of any size. When it is cancelled, the main process keeps nothing of it. */
export function attachFile(file: File, context: UploadContext, options: UploadOptions = {}): Promise<AttachmentRef> {
  if (file.size > STAGE_THRESHOLD_BYTES) return uploadAttachmentChunked(file, context, options)
  options.onProgress?.(file.size)
  return stageAttachment(file, context, options)
}

function stageAttachment(
  file: File,
  context: UploadContext,
  { signal, onAcknowledged }: UploadOptions,
): Promise<AttachmentRef> {
  return withCancellation({ file, context, signal }, async () => {
    const contentBase64 = await encodeBase64(new Uint8Array(await file.arrayBuffer()))
    checkSignal(signal)
    const attachment = await invoke('attachment:stage', { ...context, ...describe(file), contentBase64 })
    onAcknowledged?.(attachment)
    return attachment
  })
}

function uploadAttachmentChunked(
  file: File,
  context: UploadContext,
  { signal, onProgress, onUploadStarted }: UploadOptions,
): Promise<AttachmentRef> {
  const upload = async (onHeld: OnHeld) => {
    const uploadId = `upl_${newId()}`
    const checksum = await readChecksum(file)
    checkSignal(signal)
    await onUploadStarted?.(uploadId)
    checkSignal(signal)
    onHeld(() => cancelAttachmentUpload(uploadId, context.sessionId))
    return finish(file, await open(file, checksum, uploadId, context), signal, onProgress)
  }
  return withCancellation({ file, context, signal }, (onHeld) => inTurn(() => upload(onHeld), signal))
}

/** Goes on with an upload that has begun before, also in another page, from where the main process has it. */
export function resumeUpload(
  file: File,
  uploadId: string,
  context: UploadContext,
  { signal, onProgress }: UploadOptions = {},
): Promise<AttachmentRef> {
  const resume = async () => {
    const checksum = await readChecksum(file)
    checkSignal(signal)
    const upload = await open(file, checksum, uploadId, context)
    if (upload.state === 'aborted') throw new Error('Attachment upload was aborted and cannot be resumed')
    if (upload.state === 'completed') return attachmentOf(upload)
    onProgress?.(upload.receivedBytes)
    return finish(file, upload, signal, onProgress)
  }
  return withCancellation({ file, context, signal }, (onHeld) => {
    onHeld(() => cancelAttachmentUpload(uploadId, context.sessionId))
    return inTurn(resume, signal)
  })
}

/** Large files go one after the other: the first ones are there soon, and no more than one is in memory. */
async function inTurn<Result>(work: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
  const before = lastTurn
  const { promise: done, resolve: end } = Promise.withResolvers<void>()
  lastTurn = before.then(() => done)
  try {
    await raceWithAbort(before, signal)
    return await work()
  } finally {
    end()
  }
}
let lastTurn = Promise.resolve()

/** Removes whatever the main process holds of an upload. It may never have heard of it, or have refused it. */
export async function cancelAttachmentUpload(uploadId: string, sessionId: string): Promise<void> {
  const upload = await invoke('attachment:uploadStatus', { uploadId, sessionId }).catch((error: unknown) => {
    if (error instanceof Refusal && error.code === 'attachments.uploadMissing') return undefined
    throw error
  })
  if (!upload) return
  if (upload.state === 'completed') await deleteAttachment(attachmentOf(upload))
  else if (upload.state === 'uploading') {
    await invoke('attachment:uploadAbort', { uploadId, sessionId, expectedRevision: upload.revision })
  }
}

export function deleteAttachment({ sessionId, deviceId, attachmentId }: AttachmentRef): Promise<void> {
  return invoke('attachment:delete', { sessionId, deviceId, attachmentId })
}

/** Keeps attachments for good, just before they are sent. Answers them in their order. */
export async function promoteAttachments(
  sessionId: string,
  attachments: readonly AttachmentRef[],
): Promise<AttachmentRef[]> {
  const promoted = new Map<string, AttachmentRef>()
  for (const [deviceId, owned] of Map.groupBy(attachments, (attachment) => attachment.deviceId)) {
    const attachmentIds = owned.map(({ attachmentId }) => attachmentId)
    // All attachments of a message come from one device, as a rule.
    const answer = await invoke('attachment:promote', { sessionId, deviceId, attachmentIds })
    for (const attachment of answer) promoted.set(attachment.attachmentId, attachment)
  }
  return attachments.map(({ attachmentId }) => {
    const attachment = promoted.get(attachmentId)
    if (!attachment) throw new Error(`Attachment promotion did not return ${attachmentId}`)
    return attachment
  })
}

function open(file: File, checksum: string, uploadId: string, { sessionId }: UploadContext): Promise<AttachmentUpload> {
  const upload = { uploadId, sessionId, totalBytes: file.size, checksum }
  return invoke('attachment:uploadStart', { ...upload, ...describe(file) })
}

/** Sends what is missing. How much has arrived is for the main process to say. */
async function finish(
  file: File,
  begun: AttachmentUpload,
  signal: AbortSignal | undefined,
  onProgress: UploadOptions['onProgress'],
): Promise<AttachmentRef> {
  const { uploadId, sessionId } = begun
  let upload = begun
  let next = cutChunk(file, upload.receivedBytes)
  while (upload.receivedBytes < file.size) {
    checkSignal(signal)
    // Each request needs the revision from the answer to the one before.
    let chunk = await next
    if (chunk.offset !== upload.receivedBytes) chunk = await cutChunk(file, upload.receivedBytes)
    checkSignal(signal)
    const sent = invoke('attachment:uploadChunk', { uploadId, sessionId, expectedRevision: upload.revision, ...chunk })
    // The next chunk is prepared while this one is on its way.
    next = cutChunk(file, chunk.offset + ATTACHMENT_CHUNK_BYTES)
    onProgress?.(upload.receivedBytes)
    upload = await sent
  }
  onProgress?.(upload.receivedBytes)
  checkSignal(signal)
  return invoke('attachment:uploadComplete', { uploadId, sessionId, expectedRevision: upload.revision })
}

async function cutChunk(file: File, offset: number) {
  const chunk = new Uint8Array(await file.slice(offset, offset + ATTACHMENT_CHUNK_BYTES).arrayBuffer())
  const [checksum, contentBase64] = await Promise.all([digest(chunk), encodeBase64(chunk)])
  return { offset, checksum, contentBase64 }
}

/** Gets what removes the upload, as soon as the main process may hold some of it. */
type OnHeld = (release: () => Promise<void>) => void

interface Sending {
  file: File
  context: UploadContext
  signal: AbortSignal | undefined
}

/**
 * Once the signal is aborted, whatever the main process holds is removed, and the work fails as cancelled. It fails with the
 * reason when that does not work.
 */
async function withCancellation(
  { file, context, signal }: Sending,
  work: (onHeld: OnHeld) => Promise<AttachmentRef>,
): Promise<AttachmentRef> {
  checkSignal(signal)
  let release: (() => Promise<void>) | undefined
  try {
    const attachment = await work((held) => void (release = held)).catch(async (error: unknown) => {
      if (signal?.aborted || !(error instanceof DOMException)) throw error
      if (error.name === 'NotFoundError')
        throw new Error(i18n.t('files.missing', { path: file.name }), { cause: error })
      // The browser reads a file only as it was when the person chose it.
      if (error.name !== 'NotReadableError') throw error
      await release?.()
      return attachAsItIs(file, context)
    })
    release = () => deleteAttachment(attachment)
    checkSignal(signal)
    return attachment
  } catch (error) {
    if (!signal?.aborted) throw error
    await release?.()
    throw cancelled()
  }
}

/** For a log that grows, or a text that was saved once more. */
async function attachAsItIs(file: File, context: UploadContext): Promise<AttachmentRef> {
  const path = await getDroppedFilePath(file)
  if (!path) throw new Error(i18n.t('attachments.changed'))
  return invoke('attachment:stageFile', { ...context, ...describe(file), path })
}

function checkSignal(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw cancelled()
}

function cancelled(): DOMException {
  return new DOMException('Attachment upload cancelled', 'AbortError')
}

function attachmentOf({ attachment }: AttachmentUpload): AttachmentRef {
  if (!attachment) throw new Error('Completed upload is missing its attachment ref')
  return attachment
}

function describe({ name, type }: File): { name?: string; declaredMime?: string } {
  return { ...(name && { name }), ...(type && { declaredMime: type }) }
}
