import { readPictureHead } from '@loomdesk/engine-shared'
import { findExtension } from './mediaTypes.ts'

/** So much of a file tells what picture it is. */
export const HEAD_BYTES = 512

/** Finds out what a file is. What its sender says decides only where the bytes leave it open. */
export function sniffMime(head: Buffer, isUtf8: boolean, declaredMime = ''): string {
  const declared = declaredMime.trim().toLowerCase()
  const detected = detect(head, isUtf8, declared)
  // An SVG that begins with an XML declaration counts as the text that it is.
  const isSvgText = declared === 'image/svg+xml' && isUtf8
  if (declared.startsWith('image/') && declared !== detected && !isSvgText) {
    throw new Error(`Attachment MIME mismatch: declared ${declared}, detected ${detected}`)
  }
  return detected
}

function detect(head: Buffer, isUtf8: boolean, declared: string): string {
  const picture = readPictureHead(head.toString('base64'))
  if (picture) return picture.mediaType
  if (head.toString('utf8', 0, 256).trimStart().startsWith('<svg')) return 'image/svg+xml'
  const isPossible = findExtension(declared) !== undefined && !declared.startsWith('image/')
  if (isUtf8) return isPossible && declared.startsWith('text/') ? declared : 'text/plain'
  return isPossible ? declared : 'application/octet-stream'
}
