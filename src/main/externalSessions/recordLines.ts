import { constants } from 'node:buffer'
import { createReadStream } from 'node:fs'
import { basename } from 'node:path'

const LINE_FEED = 10

/**
 * Reads a recording line by line. Node.js's own reader would end the whole application at a line that no string can hold, as
 * it fails within the file's stream.
 */
export async function* readRecordLines(path: string, longest = constants.MAX_STRING_LENGTH): AsyncGenerator<string> {
  let pieces: Buffer[] = []
  let length = 0
  const endLine = () => {
    const line = Buffer.concat(pieces).toString()
    pieces = []
    length = 0
    return line
  }
  for await (const chunk of createReadStream(path, { highWaterMark: 1024 * 1024 }) as AsyncIterable<Buffer>) {
    let start = 0
    for (let end = chunk.indexOf(LINE_FEED); end >= 0; end = chunk.indexOf(LINE_FEED, start)) {
      pieces.push(chunk.subarray(start, end))
      yield endLine()
      start = end + 1
    }
    pieces.push(chunk.subarray(start))
    length += chunk.length - start
    if (length > longest) throw new Error(`${basename(path)} has a line that is too long to be read.`)
  }
  if (length > 0) yield endLine()
}
