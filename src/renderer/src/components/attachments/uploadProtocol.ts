import type { AttachmentRef, AttachmentUpload } from '@loomdesk/engine-shared/browser'
import { ATTACHMENT_CHUNK_BYTES } from '@loomdesk/ipc/constants/attachment'
import { invoke } from '../../ipc/index.ts'
import { newId } from '../../store/index.ts'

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
}

/** Gives the session a file of any size. When it is cancelled, the main process keeps nothing of it. */
export function attachFile(file: File, context: UploadContext, options: UploadOptions = {}): Promise<AttachmentRef> {
  if (file.size > STAGE_THRESHOLD_BYTES) return uploadAttachmentChunked(file, context, options)
  options.onProgress?.(file.size)
  return stageAttachment(file, context, options.signal)
}

function stageAttachment(file: File, context: UploadContext, signal?: AbortSignal): Promise<AttachmentRef> {
  return withCancellation(signal, async () => {
    const contentBase64 = await encode(new Uint8Array(await file.arrayBuffer()))
    checkSignal(signal)
    return invoke('attachment:stage', { ...context, ...describe(file), contentBase64 })
  })
}

function uploadAttachmentChunked(
  file: File,
  context: UploadContext,
  { signal, onProgress, onUploadStarted }: UploadOptions,
): Promise<AttachmentRef> {
  return withCancellation(signal, async (onHeld) => {
    const uploadId = `upl_${newId()}`
    const content = await readContent(file)
    checkSignal(signal)
    await onUploadStarted?.(uploadId)
    checkSignal(signal)
    onHeld(() => cancelAttachmentUpload(uploadId, context.sessionId))
    const upload = await open(file, content, uploadId, context)
    return finish(content, upload, signal, onProgress)
  })
}

/** Goes on with an upload that has begun before, also in another page, from where the main process has it. */
export function resumeUpload(
  file: File,
  uploadId: string,
  context: UploadContext,
  { signal, onProgress }: UploadOptions = {},
): Promise<AttachmentRef> {
  return withCancellation(signal, async (onHeld) => {
    // The main process may never have heard of it.
    onHeld(async () => {
      await openAttachmentUpload(file, uploadId, context)
      await cancelAttachmentUpload(uploadId, context.sessionId)
    })
    const content = await readContent(file)
    checkSignal(signal)
    const upload = await open(file, content, uploadId, context)
    if (upload.state === 'aborted') throw new Error('Attachment upload was aborted and cannot be resumed')
    if (upload.state === 'completed') return attachmentOf(upload)
    onProgress?.(upload.receivedBytes)
    return finish(content, upload, signal, onProgress)
  })
}

/** Begins an upload, or tells how far it has come. */
export async function openAttachmentUpload(
  file: File,
  uploadId: string,
  context: UploadContext,
): Promise<AttachmentUpload> {
  return open(file, await readContent(file), uploadId, context)
}

/** Removes whatever the main process holds of an upload. */
export async function cancelAttachmentUpload(uploadId: string, sessionId: string): Promise<void> {
  const upload = await invoke('attachment:uploadStatus', { uploadId, sessionId })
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
    // A message has one owner, as a rule.
    const answer = await invoke('attachment:promote', { sessionId, deviceId, attachmentIds })
    for (const attachment of answer) promoted.set(attachment.attachmentId, attachment)
  }
  return attachments.map(({ attachmentId }) => {
    const attachment = promoted.get(attachmentId)
    if (!attachment) throw new Error(`Attachment promotion did not return ${attachmentId}`)
    return attachment
  })
}

interface Content {
  bytes: Uint8Array<ArrayBuffer>
  checksum: string
}

async function readContent(file: File): Promise<Content> {
  const bytes = new Uint8Array(await file.arrayBuffer())
  return { bytes, checksum: await digest(bytes) }
}

function open(
  file: File,
  { bytes, checksum }: Content,
  uploadId: string,
  { sessionId }: UploadContext,
): Promise<AttachmentUpload> {
  const upload = { uploadId, sessionId, totalBytes: bytes.length, checksum }
  return invoke('attachment:uploadStart', { ...upload, ...describe(file) })
}

/** Sends what is missing. How much has arrived is for the main process to say. */
async function finish(
  { bytes }: Content,
  begun: AttachmentUpload,
  signal: AbortSignal | undefined,
  onProgress: UploadOptions['onProgress'],
): Promise<AttachmentRef> {
  const { uploadId, sessionId } = begun
  let upload = begun
  let next = cutChunk(bytes, upload.receivedBytes)
  while (upload.receivedBytes < bytes.length) {
    checkSignal(signal)
    // Each needs the answer to the one before.
    let chunk = await next
    if (chunk.offset !== upload.receivedBytes) chunk = await cutChunk(bytes, upload.receivedBytes)
    checkSignal(signal)
    const sent = invoke('attachment:uploadChunk', { uploadId, sessionId, expectedRevision: upload.revision, ...chunk })
    // Gets ready while this one is on its way.
    next = cutChunk(bytes, chunk.offset + ATTACHMENT_CHUNK_BYTES)
    upload = await sent
    onProgress?.(upload.receivedBytes)
  }
  checkSignal(signal)
  return invoke('attachment:uploadComplete', { uploadId, sessionId, expectedRevision: upload.revision })
}

async function cutChunk(bytes: Uint8Array<ArrayBuffer>, offset: number) {
  const chunk = bytes.subarray(offset, offset + ATTACHMENT_CHUNK_BYTES)
  const [checksum, contentBase64] = await Promise.all([digest(chunk), encode(chunk)])
  return { offset, checksum, contentBase64 }
}

/**
 * Once the signal is aborted, whatever the main process holds is removed, and the work fails as cancelled. It fails with the
 * reason when that does not work.
 */
async function withCancellation(
  signal: AbortSignal | undefined,
  work: (onHeld: (release: () => Promise<void>) => void) => Promise<AttachmentRef>,
): Promise<AttachmentRef> {
  checkSignal(signal)
  let release: (() => Promise<void>) | undefined
  try {
    const attachment = await work((held) => void (release = held))
    release = () => deleteAttachment(attachment)
    checkSignal(signal)
    return attachment
  } catch (error) {
    if (!signal?.aborted) throw error
    await release?.()
    throw cancelled()
  }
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

async function digest(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  const hash = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))
  return Array.from(hash, (byte) => byte.toString(16).padStart(2, '0')).join('')
}

async function encode(bytes: Uint8Array<ArrayBuffer> & { toBase64?(): string }): Promise<string> {
  // Browsers of 2025 may lack it. The other way takes twenty times as long.
  if (bytes.toBase64) return bytes.toBase64()
  const url = await readAsDataUrl(new Blob([bytes]))
  return url.slice(url.indexOf(',') + 1)
}

export function readAsDataUrl(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.addEventListener('load', () => resolve(reader.result as string))
    reader.addEventListener('error', () => reject(reader.error!))
    reader.readAsDataURL(blob)
  })
}
