import { isRecord, parseJson, type ToolResultBlock } from '@loomdesk/engine-shared'
import { isFileEntry, isTextEntry, rewriteNestedTexts } from './messageTexts.ts'
import { createRecordLocator, locateRecord, type ReadLocator, toReadLocatorKey } from './readLocators.ts'
import { withField } from './rewrite.ts'

type Content = ToolResultBlock['content']

/** One file, or a part of it, in the answer of the read tool. */
export interface FileRead {
  locator: ReadLocator
  key: string
  byteLength: number
}

const OUTDATED_FILE_CONTENT = '[Outdated: this file was read again later in the conversation]'
/** What the read tool says beside an image. */
const IMAGE_READ_TEXT = 'Successfully read image'

/** Finds what an answer of the read tool holds. `requested` is what its call asked for. */
export function findFileReads(content: Content, requested: readonly ReadLocator[]): FileRead[] {
  const reads = new Map<string, FileRead>()
  const add = (locator: ReadLocator, byteLength: number) => {
    const key = toReadLocatorKey(locator)
    reads.set(key, { locator, key, byteLength: byteLength + (reads.get(key)?.byteLength ?? 0) })
  }
  const locate = createRecordLocator(requested)
  let hasRecords = false
  rewriteRecords(content, (record) => {
    const locator = locate(record)
    hasRecords ||= locator !== undefined
    // A file that could not be read this time does not make its earlier content outdated.
    if (locator && !isFailedRead(record)) add(locator, countTextBytes(record))
    return record
  })
  if (!hasRecords) {
    for (const locator of requested) add(locator, countTextBytes(content) / requested.length)
  }
  return [...reads.values()]
}

/** Replaces the content of outdated reads, record by record. What cannot be divided goes when all of it is outdated. */
export function replaceOutdatedReadContent(
  content: Content,
  requested: readonly ReadLocator[],
  outdatedKeys: ReadonlySet<string>,
): Content {
  const isOutdated = (locator: ReadLocator | undefined) => !!locator && outdatedKeys.has(toReadLocatorKey(locator))
  const isAllOutdated = requested.length > 0 && requested.every(isOutdated)
  const outdatedPaths = new Set<unknown>(requested.filter(isOutdated).map(({ path }) => path))
  /** For each image that follows the records as an entry of its own. */
  const outdatedImages: boolean[] = []
  const locate = createRecordLocator(requested)

  const rewritten = rewriteRecords(
    content,
    (record) => {
      const isRecordOutdated = isOutdated(locate(record))
      if (isRecord(record) && [record.result, record.content].includes(IMAGE_READ_TEXT)) {
        outdatedImages.push(isRecordOutdated)
      }
      return isRecordOutdated && isRecord(record) ? replaceOutdatedReadEntry(record) : record
    },
    (text) => (isAllOutdated ? OUTDATED_FILE_CONTENT : text),
  )
  if (typeof rewritten === 'string') return rewritten
  return rewritten.map((entry) => {
    if (isFileEntry(entry) && outdatedPaths.has(entry.path)) return { ...entry, content: OUTDATED_FILE_CONTENT }
    if (isRecord(entry) && entry.type === 'image' && outdatedImages.shift()) {
      return { type: 'text', text: OUTDATED_FILE_CONTENT }
    }
    return entry
  })
}

function replaceOutdatedReadEntry(record: Record<string, unknown>): Record<string, unknown> {
  const key = typeof record.result !== 'string' && typeof record.content === 'string' ? 'content' : 'result'
  return { ...record, [key]: OUTDATED_FILE_CONTENT }
}

/** Visits the records of an answer in their order, whether they stand in it as they are or as JSON text. */
function rewriteRecords(
  content: Content,
  rewriteRecord: (record: unknown) => unknown,
  rewriteText: (text: string) => string = (text) => text,
): Content {
  const rewriteJson = (text: string): string => {
    const parsed = parseRecords(text)
    if (!parsed) return rewriteText(text)
    const records = [parsed].flat()
    const rewritten = records.map(rewriteRecord)
    if (rewritten.every((record, index) => record === records[index])) return text
    return JSON.stringify(Array.isArray(parsed) ? rewritten : rewritten[0])
  }
  if (typeof content === 'string') return rewriteJson(content)
  return content.map((entry) => {
    if (isTextEntry(entry)) return withField(entry, 'text', rewriteJson(entry.text))
    return isRecord(entry) && !isFileEntry(entry) && entry.type !== 'image' ? rewriteRecord(entry) : entry
  })
}

/** Answers nothing for other text. A file may well hold JSON of its own. */
function parseRecords(text: string): object | undefined {
  if (!/^\s*[{[]/.test(text)) return undefined
  const parsed = parseJson(text)
  const isRecords = [parsed].flat().every((record) => locateRecord(record) !== undefined)
  return isRecords && typeof parsed === 'object' && parsed !== null ? parsed : undefined
}

function isFailedRead(record: unknown): boolean {
  return isRecord(record) && record.success === false
}

function countTextBytes(value: unknown): number {
  let total = 0
  rewriteNestedTexts(value, (text) => {
    total += Buffer.byteLength(text)
    return text
  })
  return total
}
