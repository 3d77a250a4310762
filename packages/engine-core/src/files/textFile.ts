import { readFileSync, statSync } from 'node:fs'
import { writeFileAtomicPreservingMode } from '@loomdesk/engine-shared/storage'
import { resolveRealPath } from '../access/index.ts'

export interface TextFile {
  /** Without the byte-order mark. */
  text: string
  bom: boolean
}

const BYTE_ORDER_MARK = '\uFEFF'

/** Reads a file that is to be changed. One that would not come back byte for byte is refused. */
export function readTextFile(path: string, encoding: BufferEncoding): TextFile {
  // Reading a pipe would never end.
  if (!statSync(path).isFile()) throw new Error(`Path is not a file: ${path}`)
  const file = decodeText(readFileSync(path), encoding)
  if (!file) throw new Error(`The file is not ${encoding} text, and changing it would damage it: ${path}`)
  return file
}

/** Answers nothing for bytes that would not come back the same. */
export function decodeText(bytes: Buffer, encoding: BufferEncoding): TextFile | undefined {
  const text = bytes.toString(encoding)
  if (!Buffer.from(text, encoding).equals(bytes)) return undefined
  const bom = text.startsWith(BYTE_ORDER_MARK)
  return { text: bom ? text.slice(1) : text, bom }
}

/** Creates or rewrites a file of the person's. */
export function writeTextFile(path: string, file: TextFile, encoding: BufferEncoding): void {
  // A link whose target is missing would be replaced by the file.
  writeFileAtomicPreservingMode(resolveRealPath(path), encodeText(file, encoding))
}

export function encodeText({ text, bom }: TextFile, encoding: BufferEncoding): Buffer {
  const contents = bom ? BYTE_ORDER_MARK + text : text
  const bytes = Buffer.from(contents, encoding)
  if (bytes.toString(encoding) !== contents) {
    throw new Error(`The new text has characters that cannot be written as ${encoding}`)
  }
  return bytes
}

/** How a file begins, and how most of its lines end. */
export function detectEncoding(text: string): { bom: boolean; eol: '\r\n' | '\n' } {
  const lineFeeds = text.match(/\r?\n/g) ?? []
  const pairs = lineFeeds.filter((end) => end === '\r\n').length
  return { bom: text.startsWith(BYTE_ORDER_MARK), eol: pairs > 0 && pairs * 2 >= lineFeeds.length ? '\r\n' : '\n' }
}
