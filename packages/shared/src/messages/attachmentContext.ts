import { parseJson } from '../json/index.ts'
import { type AttachmentRef, isPicture } from './attachment.ts'

/** A file that was sent with a message. The agent finds it by its id. */
export type AttachmentReference = Pick<AttachmentRef, 'attachmentId' | 'mimeType' | 'name' | 'sizeBytes'>

/** Stand around the list of attachments at the end of a message to the agent. */
const ATTACHMENTS_HEADER = '\n\n--- Attachments ---\n'
const ATTACHMENTS_FOOTER = '\nRead an attachment by its attachmentId when the request needs it.'

const NAMES_MARK = '\n\n📎 '

/** What stands below a message that has attachments. */
export function formatAttachmentContext(attachments: readonly AttachmentReference[] = []): string {
  if (attachments.length === 0) return ''
  const list = attachments.map(({ attachmentId, name, mimeType, sizeBytes }) => {
    return { attachmentId, name, mimeType, sizeBytes }
  })
  return ATTACHMENTS_HEADER + JSON.stringify(list) + ATTACHMENTS_FOOTER
}

/**
 * Splits a message into what the person wrote and its attachments. Answers nothing for one that does not end in a valid
 * list.
 */
export function parseAttachmentContext(
  prompt: string,
): { text: string; attachments: AttachmentReference[] } | undefined {
  const list = findList(prompt)
  return list?.end === prompt.length ? { text: prompt.slice(0, list.start), attachments: list.attachments } : undefined
}

/** What was sent with a message, as its agent got it. */
export function listAttachments(message: string): AttachmentReference[] {
  return findList(message)?.attachments ?? []
}

/** A message as it was sent to its agent, without the pictures in its list. */
export function withoutAttachedPictures(message: string): string {
  const list = findList(message)
  if (!list) return message
  const files = list.attachments.filter((attachment) => !isPicture(attachment))
  return message.slice(0, list.start) + formatAttachmentContext(files) + message.slice(list.end)
}

/** A message as people read it: with the names of its files. Its pictures are shown by themselves. */
export function withAttachmentNames(text: string, attachments: readonly AttachmentReference[] = []): string {
  const names = attachments.filter((attachment) => !isPicture(attachment)).map(({ name }) => name)
  return names.length > 0 ? text + NAMES_MARK + names.join(', ') : text
}

/** Splits off the names that `withAttachmentNames` has added. */
export function splitAttachmentNames(message: string): { text: string; names?: string } {
  const start = message.lastIndexOf(NAMES_MARK)
  if (start === -1) return { text: message }
  return { text: message.slice(0, start), names: message.slice(start + NAMES_MARK.length) }
}

/** The last one counts: whatever stands before it may have been written by people. */
function findList(message: string): { attachments: AttachmentReference[]; start: number; end: number } | undefined {
  const start = message.lastIndexOf(ATTACHMENTS_HEADER)
  const listEnd = start === -1 ? -1 : message.indexOf(ATTACHMENTS_FOOTER, start)
  if (listEnd === -1) return undefined
  const attachments = parseJson(message.slice(start + ATTACHMENTS_HEADER.length, listEnd))
  const areValid = Array.isArray(attachments) && attachments.length > 0 && attachments.every(isAttachmentReference)
  return areValid ? { attachments, start, end: listEnd + ATTACHMENTS_FOOTER.length } : undefined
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
