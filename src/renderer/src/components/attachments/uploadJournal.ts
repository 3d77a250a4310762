/*
 * Keeps a record of each upload, with the file itself, in a browser database, so that uploads can
 * be found again after their page is gone. Records are stored under `clientId` and looked up
 * through an index on `draftKey`, which joins device and session.
 */
import type { AttachmentRef } from '@loomdesk/engine-shared/browser'
import type { DBSchema } from 'idb'
import { pageDatabase } from '../../store/database.ts'
import type { UploadContext } from './uploadProtocol.ts'

/** What is left of an upload when its page dies. */
export interface UploadRecord extends UploadContext {
  clientId: string
  draftKey: string
  file: File
  uploadId?: string
  /** The main process has the whole file. */
  attachment?: AttachmentRef
  cancelled: boolean
}

interface Journal extends DBSchema {
  uploads: { key: string; value: UploadRecord; indexes: { draftKey: string } }
}

/** The draft for which a file is uploaded: that of one session on one device. */
export function scopedSessionDraftKey({ deviceId, sessionId }: UploadContext): string {
  return `${deviceId}:${sessionId}`
}

export async function loadAttachmentUploads(context: UploadContext): Promise<UploadRecord[]> {
  const draftKey = scopedSessionDraftKey(context)
  const records = await (await open()).getAllFromIndex('uploads', 'draftKey', draftKey)
  // The index trusts the stored `draftKey`, so the key is built again from the record's own ids
  // and must match. Records that fail are skipped here, not deleted.
  return records.filter((record) => isWhole(record) && scopedSessionDraftKey(record) === draftKey)
}

export async function saveAttachmentUpload(record: UploadRecord): Promise<void> {
  // `put` replaces an earlier record with the same `clientId`, so a caller must pass the whole
  // record, not just what changed.
  await (await open()).put('uploads', record)
}

export async function deleteAttachmentUpload(clientId: string): Promise<void> {
  await (await open()).delete('uploads', clientId)
}

export async function deleteSessionAttachmentUploads(context: UploadContext): Promise<void> {
  const transaction = (await open()).transaction('uploads', 'readwrite')
  // An index's `getAllKeys` gives primary keys, here the `clientId` of each record, so no files
  // are loaded just to delete them.
  const keys = await transaction.store.index('draftKey').getAllKeys(scopedSessionDraftKey(context))
  // `done` is awaited along with the deletions, so this settles successfully only once the
  // transaction has committed.
  await Promise.all([...keys.map((key) => transaction.store.delete(key)), transaction.done])
}

/** The sessions for which this device has uploads. */
export async function listAttachmentUploadSessions(deviceId: string): Promise<string[]> {
  const records = await (await open()).getAll('uploads')
  return [...new Set(records.filter((record) => record.deviceId === deviceId).map(({ sessionId }) => sessionId))]
}

const open = pageDatabase<Journal>('loomdesk.attachment-uploads', (database) => {
  database.createObjectStore('uploads', { keyPath: 'clientId' }).createIndex('draftKey', 'draftKey')
})

function isWhole({ clientId, sessionId, deviceId, file, attachment, cancelled }: UploadRecord): boolean {
  // A record without an attachment passes, since its upload may not have finished.
  const texts = [clientId, sessionId, deviceId, attachment?.attachmentId ?? '']
  return texts.every((text) => typeof text === 'string') && file instanceof File && typeof cancelled === 'boolean'
}
