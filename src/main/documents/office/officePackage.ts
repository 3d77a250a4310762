import { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { crc32, createDeflateRaw } from 'node:zlib'
import { localizedError } from '@loomdesk/ipc'
import {
  type Entry,
  type FileEntry,
  Uint8ArrayReader,
  Uint8ArrayWriter,
  ZipReader,
  ZipWriter,
} from '@zip.js/zip.js/index-native.js'
import { DEFLATED, unpackEntry } from './unpackEntry.ts'

/** How much is unpacked, as a small file can unpack to any size. */
const MAX_UNPACKED_BYTES = 300 * 1024 * 1024

/** A part as it stands in the package, or its new content in pieces. */
type Part = FileEntry | readonly Uint8Array[]

/** The parts of an office file, which is a zip archive. What nobody changes is written back as it was packed. */
export class OfficePackage {
  readonly #parts: Map<string, Part>
  #unpackedBytes = 0

  constructor(parts: Map<string, Part> = new Map()) {
    this.#parts = parts
  }

  /** Answers nothing for what is no such archive. */
  static async open(bytes: Uint8Array): Promise<OfficePackage | undefined> {
    if (bytes[0] !== 0x50 || bytes[1] !== 0x4b) return undefined
    const entries = await new ZipReader(new Uint8ArrayReader(bytes)).getEntries().catch((error: unknown) => {
      throw localizedError('The file is damaged.', 'documentFailures.office.damaged', undefined, error)
    })
    return new OfficePackage(new Map(entries.filter(isFile).map((entry) => [entry.filename, entry])))
  }

  has(name: string): boolean {
    return this.#parts.has(name)
  }

  list(): string[] {
    return [...this.#parts.keys()]
  }

  async readText(name: string): Promise<string> {
    const bytes = await this.read(name)
    return bytes.toString('utf8').replace(/^\uFEFF/, '')
  }

  write(name: string, content: string | readonly Uint8Array[]): void {
    this.#parts.set(name, typeof content === 'string' ? [Buffer.from(content)] : content)
  }

  remove(name: string): void {
    this.#parts.delete(name)
  }

  /**
   * Makes a package of some parts, or all of them, which are not compressed: another library reads it quickly, and need
   * not fear its size.
   */
  async unpack(wants: (name: string) => boolean = () => true): Promise<Uint8Array> {
    return this.#pack([...this.#parts.keys()].filter(wants), async (name) => {
      const content = await this.read(name)
      return { packed: content, options: describe([content], 0) }
    })
  }

  async save(): Promise<Uint8Array> {
    return this.#pack([...this.#parts.keys()], async (name) => {
      const part = this.#parts.get(name)!
      if (isChanged(part)) return { packed: await deflate(part), options: describe(part, DEFLATED) }
      const { compressionMethod, uncompressedSize, signature, lastModDate } = part
      const options = { compressionMethod, uncompressedSize, signature, lastModDate }
      return { packed: await readPacked(part), options }
    })
  }

  async read(name: string): Promise<Buffer> {
    const part = this.#parts.get(name)
    if (!part) throw new Error(`The file lacks its part "${name}".`)
    if (isChanged(part)) return Buffer.concat(part)
    this.#unpackedBytes += part.uncompressedSize
    if (this.#unpackedBytes > MAX_UNPACKED_BYTES) {
      throw localizedError('The file is too large once it is unpacked.', 'documentFailures.office.tooLarge')
    }
    return unpackEntry(part, await readPacked(part))
  }

  async #pack(names: readonly string[], readPart: (name: string) => Promise<{ packed: Uint8Array; options: object }>) {
    const archive = new ZipWriter(new Uint8ArrayWriter(), { extendedTimestamp: false, dataDescriptor: false })
    for (const name of names) {
      const { packed, options } = await readPart(name)
      await archive.add(name, new Uint8ArrayReader(packed), { ...options, passThrough: true })
    }
    return archive.close()
  }
}

const isFile = (entry: Entry): entry is FileEntry => !entry.directory

function readPacked(entry: FileEntry): Promise<Uint8Array> {
  return entry.getData(new Uint8ArrayWriter(), { passThrough: true })
}

const isChanged = (part: Part): part is readonly Uint8Array[] => Array.isArray(part)

function describe(pieces: readonly Uint8Array[], compressionMethod: number) {
  return {
    compressionMethod,
    uncompressedSize: pieces.reduce((size, piece) => size + piece.length, 0),
    signature: pieces.reduce((sum, piece) => crc32(piece, sum), 0),
  }
}

function deflate(pieces: readonly Uint8Array[]): Promise<Uint8Array> {
  return buffer(Readable.from(pieces).compose(createDeflateRaw({ chunkSize: 1024 * 1024 })))
}
