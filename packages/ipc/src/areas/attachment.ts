import type { AttachmentRef, AttachmentUpload } from '@loomdesk/engine-shared/browser'
import type { RemoteScope } from '@loomdesk/access'
import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'

/** An attachment that a message takes along. Whatever else its sender knows of it is read anew. */
export const SentAttachment = z.object({
  attachmentId: z.string(),
  deviceId: z.string().min(1),
  sessionId: z.string().min(1),
  checksum: z.string(),
})
export type SentAttachment = z.infer<typeof SentAttachment>

const DeviceInput = SessionInput.extend({
  /** The owner. Only the window may name another device than its own. */
  deviceId: z.string().min(1).max(200),
})
const UploadInput = SessionInput.extend({ uploadId: z.string() })
const UploadChangeInput = UploadInput.extend({ expectedRevision: z.number().int() })
const description = {
  name: z.string().trim().min(1).max(255).optional(),
  declaredMime: z.string().max(255).optional(),
}
const checksum = z.string().regex(/^[\da-f]{64}$/)

const writingAnd = (scope: RemoteScope) => (request: { sessionId: string }) => [...ofSession('write')(request), scope]
const staging = { permission: LOCAL, remote: writingAnd('artifacts:write') }
const uploading = { permission: LOCAL, remote: writingAnd('artifacts:upload') }

export const attachmentChannels = {
  /** Gives a session a small file at once. It is kept for a while, and with `promote` for good. */
  'attachment:stage': channel(
    staging,
    DeviceInput.extend({ ...description, contentBase64: z.string() }),
  ).answers<AttachmentRef>(),
  /**
   * Like `attachment:stage`, with a file of this computer as it is now: the page cannot read one that has changed since it
   * was chosen.
   */
  'attachment:stageFile': channel(
    { permission: LOCAL, remote: 'local-only' },
    DeviceInput.extend({ ...description, path: z.string().min(1) }),
  ).answers<AttachmentRef>(),
  /** Begins the upload of a large file, or tells how far it has come. */
  'attachment:uploadStart': channel(
    uploading,
    UploadInput.extend({ ...description, totalBytes: z.number().int().positive(), checksum }),
  ).answers<AttachmentUpload>(),
  'attachment:uploadChunk': channel(
    uploading,
    UploadChangeInput.extend({ offset: z.number().int().nonnegative(), contentBase64: z.string(), checksum }),
  ).answers<AttachmentUpload>(),
  'attachment:uploadComplete': channel(uploading, UploadChangeInput).answers<AttachmentRef>(),
  'attachment:uploadAbort': channel(uploading, UploadChangeInput).answers<AttachmentUpload>(),
  'attachment:uploadStatus': channel(uploading, UploadInput).answers<AttachmentUpload>(),
  /** For attachments that are about to be sent. */
  'attachment:promote': channel(staging, DeviceInput.extend({ attachmentIds: z.array(z.string()) })).answers<
    AttachmentRef[]
  >(),
  'attachment:delete': channel(staging, DeviceInput.extend({ attachmentId: z.string() })).answers<void>(),
} satisfies ChannelArea<'attachment'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof attachmentChannels> {}
}
