import { decodeText } from '@loomdesk/engine-core/files'
import type { TextEncoding } from '@loomdesk/ipc/areas/fs'

// Enough to tell, as git does it.
const LOOKED_AT_BYTES = 8000

/** Reads bytes as a text that can be written back byte for byte. Answers nothing for what is no text. */
export function readText(bytes: Buffer): { text: string; encoding: TextEncoding } | undefined {
  if (isBinary(bytes)) return undefined
  const names = isUtf16(bytes) ? (['utf16le'] as const) : (['utf-8', 'latin1'] as const)
  for (const name of names) {
    const decoded = decodeText(bytes, name)
    if (!decoded) continue
    const { text, bom } = decoded
    // Every byte is a letter of Latin-1. The archives and pictures among them give themselves away.
    // oxlint-disable-next-line no-control-regex -- control characters are what it looks for
    if (name === 'latin1' && /[\0-\x06\x0e-\x1a]/.test(text)) return undefined
    return { text, encoding: { name, bom } }
  }
  return undefined
}

/** The whole lines of a text that is cut through somewhere. They are good enough to be read, not to be written back. */
export function readBeginning(bytes: Buffer): string {
  const text = bytes.toString(isUtf16(bytes) ? 'utf16le' : 'utf-8').replace(/^\uFEFF/, '')
  return text.slice(0, text.lastIndexOf('\n') + 1 || text.length)
}

/** Judges by the beginning alone. */
export function isBinary(bytes: Buffer): boolean {
  return !isUtf16(bytes) && bytes.subarray(0, LOOKED_AT_BYTES).includes(0)
}

const isUtf16 = (bytes: Buffer) => bytes[0] === 0xff && bytes[1] === 0xfe
