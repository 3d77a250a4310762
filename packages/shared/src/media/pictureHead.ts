/** What the first bytes of a picture say about it. */
export interface PictureHead {
  mediaType: string
  /** In pixels. Absent where it cannot be read. */
  longestSide?: number
}

/** Holds the size in all formats but JPEG. As base64 text it ends with a whole byte. */
const SHORT_HEAD_CHARACTERS = 40
/** In a JPEG, thumbnails and colour profiles may stand before the size. */
const JPEG_HEAD_CHARACTERS = 400_000

/** Reads the head of a picture in one of the formats that the model APIs take. Answers nothing for all other data. */
export function readPictureHead(base64: string, start = 0): PictureHead | undefined {
  const bytes = decode(base64, start, SHORT_HEAD_CHARACTERS)
  const signature = bytes.toString('latin1')
  if (signature.startsWith('\x89PNG\r\n\x1A\n')) {
    return { mediaType: 'image/png', longestSide: bytes.length < 24 ? undefined : readLonger(bytes, 'BE', 16, 4) }
  }
  if (/^GIF8[79]a/.test(signature)) {
    return { mediaType: 'image/gif', longestSide: bytes.length < 10 ? undefined : readLonger(bytes, 'LE', 6, 2) }
  }
  if (/^RIFF[^]{4}WEBP/.test(signature)) return { mediaType: 'image/webp', longestSide: readWebpSide(bytes) }
  if (!signature.startsWith('\xFF\xD8\xFF')) return undefined
  return { mediaType: 'image/jpeg', longestSide: readJpegSide(decode(base64, start, JPEG_HEAD_CHARACTERS)) }
}

function decode(base64: string, start: number, length: number): Buffer {
  return Buffer.from(base64.slice(start, start + length), 'base64')
}

/** The longer of two sides that stand one behind the other. */
function readLonger(bytes: Buffer, order: 'BE' | 'LE', offset: number, size: number): number {
  const read = (at: number) => (order === 'BE' ? bytes.readUIntBE(at, size) : bytes.readUIntLE(at, size))
  return Math.max(read(offset), read(offset + size))
}

function readWebpSide(bytes: Buffer): number | undefined {
  if (bytes.length < 30) return undefined
  switch (bytes.toString('latin1', 12, 16)) {
    case 'VP8X':
      return readLonger(bytes, 'LE', 24, 3) + 1
    case 'VP8L': {
      const sides = bytes.readUInt32LE(21)
      return Math.max(sides & 0x3fff, (sides >>> 14) & 0x3fff) + 1
    }
    case 'VP8 ':
      return Math.max(bytes.readUInt16LE(26) & 0x3fff, bytes.readUInt16LE(28) & 0x3fff)
    default:
      return undefined
  }
}

/** Goes from segment to segment until the one that begins the picture itself. */
function readJpegSide(bytes: Buffer): number | undefined {
  let at = 2
  while (at + 9 <= bytes.length && bytes[at] === 0xff) {
    const marker = bytes[at + 1] ?? 0
    const beginsPicture = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
    if (beginsPicture) return readLonger(bytes, 'BE', at + 5, 2)
    // Any number of these may fill the space before a segment.
    at += marker === 0xff ? 1 : 2 + bytes.readUInt16BE(at + 2)
  }
  return undefined
}
