/** A file that somebody has given to a session. Its owner is the device from which it came. */
export interface AttachmentRef {
  attachmentId: string
  deviceId: string
  sessionId: string
  name: string
  mimeType: string
  sizeBytes: number
  /** The SHA-256 of the stored content, in hexadecimal digits. */
  checksum: string
  redactionState: 'not-needed' | 'redacted'
  /** Until it is sent with a message, it is there for a while only. */
  lifecycle: 'temporary' | 'promoted'
}

/** How far a large file has come that is sent in pieces. */
export interface AttachmentUpload {
  uploadId: string
  deviceId: string
  sessionId: string
  /** Rises by one with each accepted change. Whoever changes the upload names the last that they know. */
  revision: number
  state: 'uploading' | 'completed' | 'aborted'
  totalBytes: number
  /** They are the beginning of the file. */
  receivedBytes: number
  /** The SHA-256 of the whole file. */
  checksum: string
  /** Once it is completed. */
  attachment?: AttachmentRef
}

/** Whether models see it as a picture. An SVG is a text to them. */
export function isPicture({ mimeType }: Pick<AttachmentRef, 'mimeType'>): boolean {
  return mimeType.startsWith('image/') && mimeType !== 'image/svg+xml'
}
