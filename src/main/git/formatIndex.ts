import { createHash } from 'node:crypto'

const SIZE_OF_STATS = 40
const MODE_AT = 24
const MAX_NOTED_LENGTH = 0xfff

/**
 * An index file as `git update-index --index-info` makes it of entries such as "100644 <hash>\tname": short ones need no process
 * of their own. Git documents the format as version 2, and looks at each file since nothing says how old it is.
 */
export function formatIndex(entries: readonly string[]): Buffer {
  const files = entries.map(readEntry).toSorted((a, b) => Buffer.compare(a.path, b.path))
  const header = Buffer.from('DIRC\0\0\0\u0002\0\0\0\0')
  header.writeUInt32BE(files.length, 8)
  const content = Buffer.concat([header, ...files.map(formatEntry)])
  const isSha256 = files[0]?.hash.length === 32
  return Buffer.concat([
    content,
    createHash(isSha256 ? 'sha256' : 'sha1')
      .update(content)
      .digest(),
  ])
}

interface IndexEntry {
  mode: number
  hash: Buffer
  path: Buffer
}

function readEntry(entry: string): IndexEntry {
  const tab = entry.indexOf('\t')
  const [mode = '', hash = ''] = entry.slice(0, tab).split(' ')
  return { mode: Number.parseInt(mode, 8), hash: Buffer.from(hash, 'hex'), path: Buffer.from(entry.slice(tab + 1)) }
}

function formatEntry({ mode, hash, path }: IndexEntry): Buffer {
  const pathAt = SIZE_OF_STATS + hash.length + 2
  // At least one zero ends the path, and the next entry begins at a multiple of 8.
  const bytes = Buffer.alloc(Math.floor((pathAt + path.length) / 8) * 8 + 8)
  bytes.writeUInt32BE(mode, MODE_AT)
  hash.copy(bytes, SIZE_OF_STATS)
  bytes.writeUInt16BE(Math.min(path.length, MAX_NOTED_LENGTH), pathAt - 2)
  path.copy(bytes, pathAt)
  return bytes
}
