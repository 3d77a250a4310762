/** A file that was sent with a message. The agent finds it by its id. */
export interface AttachmentReference {
  attachmentId: string
  name: string
  mimeType: string
  sizeBytes: number
}

/** Stand around the list of attachments at the end of a message to the agent. */
export const ATTACHMENTS_HEADER = '\n\n--- Attachments ---\n'
export const ATTACHMENTS_FOOTER = '\nRead an attachment by its attachmentId when the request needs it.'

/** Parts what the person wrote from the attachments. Nothing for a message without a list that can be trusted. */
export function parseAttachmentContext(
  prompt: string,
): { text: string; attachments: AttachmentReference[] } | undefined {
  const start = prompt.lastIndexOf(ATTACHMENTS_HEADER)
  if (start === -1 || !prompt.endsWith(ATTACHMENTS_FOOTER)) return undefined
  const attachments = parseList(prompt.slice(start + ATTACHMENTS_HEADER.length, -ATTACHMENTS_FOOTER.length))
  const areValid = attachments.length > 0 && attachments.every(isAttachmentReference)
  return areValid ? { text: prompt.slice(0, start), attachments } : undefined
}

function parseList(json: string): unknown[] {
  try {
    const parsed: unknown = JSON.parse(json)
    return Array.isArray(parsed) ? parsed : []
  } catch {
    return []
  }
}

function isAttachmentReference(value: unknown): value is AttachmentReference {
  // An object whatever the value is.
  const { attachmentId, name, mimeType, sizeBytes } = Object(value) as Record<string, unknown>
  return (
    typeof attachmentId === 'string' &&
    /^att_[A-Za-z0-9-]{10,80}$/.test(attachmentId) &&
    typeof name === 'string' &&
    typeof mimeType === 'string' &&
    Number.isSafeInteger(sizeBytes) &&
    Number(sizeBytes) >= 0
  )
}
