const LINE_FEED = 10
const isContinuation = (byte = 0) => (byte & 0xc0) === 0x80

/** Where in a piece of UTF-8 text to begin: behind the first line break, else at the first whole character. */
export function findTextStart(bytes: Uint8Array): number {
  const lineStart = bytes.indexOf(LINE_FEED) + 1
  if (lineStart > 0 && lineStart < bytes.length) return lineStart
  const start = bytes.findIndex((byte) => !isContinuation(byte))
  return Math.max(0, start)
}

/** Where in a piece of UTF-8 text to end: behind the last line break, else behind the last whole character. */
export function findTextEnd(bytes: Uint8Array, begin: number): number {
  const lineEnd = bytes.lastIndexOf(LINE_FEED) + 1
  if (lineEnd > begin) return lineEnd
  let lead = bytes.length - 1
  while (lead > begin && isContinuation(bytes[lead])) lead -= 1
  const first = bytes[lead] ?? 0
  const length = first >= 0xf0 ? 4 : first >= 0xe0 ? 3 : first >= 0xc0 ? 2 : 1
  return lead > begin && lead + length > bytes.length ? lead : bytes.length
}
