import { isRecord } from '@loomdesk/engine-shared'

/** What one file read covers. Without lines, it covers the whole file. */
export interface ReadLocator {
  /** As the read tool received it. */
  path: string
  startLine: number | null
  endLine: number | null
}

/** The tool with which agents read files. */
const READ_TOOL = 'read_files'

export function isReadTool(toolName: string): boolean {
  return toolName.toLowerCase() === READ_TOOL
}

/** Equal for reads of the same lines of the same file. */
export function toReadLocatorKey({ path, startLine, endLine }: ReadLocator): string {
  return `${startLine ?? ''}-${endLine ?? ''}:${path}`
}

export function isFullFileRead({ startLine, endLine }: ReadLocator): boolean {
  return (startLine ?? 1) <= 1 && endLine === null
}

/** What a call of the read tool asks for, in the order of its answer. */
export function extractLocatorsFromReadToolInput(input: unknown): ReadLocator[] {
  const requests = isRecord(input) ? [input, input.files, input.paths, input.file_paths] : [input]
  const locators: ReadLocator[] = []
  for (const request of requests.flat()) {
    const locator = toLocator(request)
    const last = locators.at(-1)
    if (locator) locators.push(locator)
    // Some models send the lines to read as an entry of their own, behind the file that they mean.
    else if (last && isRecord(request)) locators.splice(-1, 1, { ...last, ...toLines(request) })
  }
  return locators
}

/**
 * Reads off the records of an answer which lines of which file each of them holds. A record often names only the file:
 * its lines then stand in the call. So hand in every record, one after the other.
 */
export function createRecordLocator(requested: readonly ReadLocator[]): (record: unknown) => ReadLocator | undefined {
  const open = [...requested]
  return (record) => {
    const locator = locateRecord(record)
    const index = open.findIndex(({ path }) => path === locator?.path)
    const request = index < 0 ? undefined : open.splice(index, 1)[0]
    return locator && isFullFileRead(locator) ? (request ?? locator) : locator
  }
}

/** What a record says itself of the file that it holds. */
export function locateRecord(record: unknown): ReadLocator | undefined {
  return isRecord(record) ? (toLocator(record) ?? toLocator(record.query)) : undefined
}

function toLocator(request: unknown): ReadLocator | undefined {
  if (typeof request === 'string') return request === '' ? undefined : { path: request, startLine: null, endLine: null }
  const path = isRecord(request) ? (request.path ?? request.file_path) : undefined
  if (!isRecord(request) || typeof path !== 'string' || path === '') return undefined
  return { path, ...toLines(request) }
}

function toLines(request: Record<string, unknown>): Pick<ReadLocator, 'startLine' | 'endLine'> {
  return { startLine: extractLineNumber(request.start_line), endLine: extractLineNumber(request.end_line) }
}

/** Models write numbers as text, too. */
function extractLineNumber(value: unknown): number | null {
  const line = typeof value === 'string' && value.trim() !== '' ? Number(value) : value
  return typeof line === 'number' && Number.isFinite(line) ? line : null
}
