import { crc32, inflateRawSync } from 'node:zlib'
import { localizedError } from '@loomdesk/ipc'
import type { FileEntry } from '@zip.js/zip.js/index-native.js'

/** How a file is packed, in the numbers of the format. */
export const DEFLATED = 8

/** Unpacks a file of a zip archive, in a third of the time that the library takes. */
export function unpackEntry(entry: FileEntry, packed: Uint8Array): Buffer {
  const { compressionMethod, encrypted, uncompressedSize, signature = 0 } = entry
  if (encrypted || (compressionMethod !== 0 && compressionMethod !== DEFLATED)) {
    throw new Error('The file is packed in a way that is not supported.')
  }
  // What is larger than it claims fails here.
  const limits = { maxOutputLength: uncompressedSize || 1, chunkSize: Math.max(64, uncompressedSize) }
  const content = compressionMethod === 0 ? packed : inflateRawSync(packed, limits)
  const isWhole = content.length === uncompressedSize && crc32(content) === signature >>> 0
  if (!isWhole) throw localizedError('The file is damaged.', 'documentFailures.office.damaged')
  return Buffer.from(content.buffer, content.byteOffset, content.byteLength)
}
