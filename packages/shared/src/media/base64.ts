/** Where the payload of a base64 data URL lies in the text that holds it. */
export interface Base64DataUrlRange {
  /** In lower case. */
  mediaType: string
  base64Start: number
  /** Exclusive. */
  base64End: number
}

const DATA_SCHEME = 'data:'
const BASE64_MARK = ';base64'
const MAX_METADATA_LENGTH = 128

/** Whether a part of a text is padded base64 and nothing else. It copies nothing, since images are large. */
export function isCanonicalBase64Range(text: string, start: number, end: number): boolean {
  if ((end - start) % 4 !== 0) return false
  let dataEnd = end
  while (dataEnd > start && end - dataEnd < 2 && text[dataEnd - 1] === '=') dataEnd--
  const foreign = /[^A-Za-z0-9+/]/g
  foreign.lastIndex = start
  return (foreign.exec(text)?.index ?? text.length) >= dataEnd
}

/** Finds the payload of a base64 data URL. Answers nothing for other addresses and for those with parameters. */
export function parseBase64DataUrlRange(text: string, start: number, end: number): Base64DataUrlRange | undefined {
  const metadataStart = start + DATA_SCHEME.length
  if (text.slice(start, metadataStart).toLowerCase() !== DATA_SCHEME) return undefined

  const head = text.slice(metadataStart, Math.min(end, metadataStart + MAX_METADATA_LENGTH + 1))
  const metadata = head.slice(0, Math.max(head.indexOf(','), 0)).toLowerCase()
  const mediaType = metadata.slice(0, -BASE64_MARK.length)
  if (!metadata.endsWith(BASE64_MARK) || mediaType === '' || mediaType.includes(';')) return undefined
  return { mediaType, base64Start: metadataStart + metadata.length + 1, base64End: end }
}
