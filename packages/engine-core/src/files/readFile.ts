import { readFile, stat } from 'node:fs/promises'
import { dirname, extname } from 'node:path'
import {
  resolveExistingFilePath,
  type AgentToolContext,
  type ImageBlock,
  type TextBlock,
} from '@loomdesk/engine-shared'
import { resolveRealPath } from '../access/index.ts'
import { isApproved, resolveConfinedPath, type ConfinementOptions, type FileAccess } from './confinePath.ts'

export interface FileReadRequest {
  path: string
  /** Counted from 1, both included. */
  start_line?: number | null
  end_line?: number | null
}

export interface FileReadOptions extends FileAccess {
  /** The largest image. */
  maxFileSizeBytes?: number
  encoding?: BufferEncoding
  includeLineNumbers?: boolean
}

export type FileReadExecutor = (
  request: FileReadRequest,
  cwd: string,
  context: AgentToolContext,
) => Promise<string | [TextBlock, ImageBlock]>

export interface ReadableFile {
  /** As asked for, or the name of the existing file that looks the same. */
  path: string
  realPath: string
  size: number
}

const MAX_IMAGE_BYTES = 5 * 1024 * 1024
const MAX_TEXT_BYTES = 10 * 1024 * 1024

/** The kinds of pictures that models take. */
const imageMediaTypes: ReadonlyMap<string, string> = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
])

/** Reads a text file, or some of its lines, or a picture. */
export function createFileReadExecutor(options: FileReadOptions = {}): FileReadExecutor {
  const { maxFileSizeBytes = MAX_IMAGE_BYTES, encoding = 'utf-8', includeLineNumbers = true, ...access } = options
  return async (request, cwd, { signal, metadata, approvalGranted }) => {
    const { path, realPath, size } = await resolveReadableFile(cwd, request.path, { ...access, approvalGranted })
    const mediaType = imageMediaTypes.get(extname(path).toLowerCase())
    if (mediaType !== undefined) {
      if (size > maxFileSizeBytes) {
        throw new Error(`Image file too large: ${size} bytes (max: ${maxFileSizeBytes} bytes).`)
      }
      if (metadata?.modelSupportsImages !== true) throw new Error('Current model does not support image input')
      return [
        { type: 'text', text: 'Successfully read image' },
        { type: 'image', data: await readFile(realPath, { encoding: 'base64', signal }), mediaType },
      ]
    }
    if (size > MAX_TEXT_BYTES) {
      throw new Error(
        `Text file too large to stream safely: ${size} bytes (max: ${MAX_TEXT_BYTES} bytes). Use a targeted command such as sed, grep, head, or tail to inspect specific sections.`,
      )
    }
    const text = await readFile(realPath, { encoding, signal })
    // Other data would fill a whole conversation with signs that tell a model nothing.
    if (text.includes('\0')) {
      throw new Error(
        `The file is not ${encoding} text: ${path}. Use a command such as file, iconv or xxd to inspect it.`,
      )
    }
    return selectLines(text, request, includeLineNumbers)
  }
}

/** Finds a file that may be read, or throws the reason to show. Read it by its real path: that is what was judged. */
export async function resolveReadableFile(
  cwd: string,
  path: string,
  { maxBytes, ...options }: Omit<ConfinementOptions, 'kind' | 'restrictToCwd'> & { maxBytes?: number } = {},
): Promise<ReadableFile> {
  const wanted = resolveConfinedPath(cwd, path, options)
  const judgedPath = resolveRealPath(wanted)
  const found = (await resolveExistingFilePath(wanted)) ?? wanted
  const realPath = resolveRealPath(found)
  if (realPath !== judgedPath) {
    // The file that looks the same may be a link to another place, of which whoever approved the call knew nothing.
    const approvalGranted = isApproved(judgedPath, options.approvalGranted) && dirname(realPath) === dirname(judgedPath)
    resolveConfinedPath(cwd, realPath, { ...options, approvalGranted })
  }

  const file = await stat(realPath)
  if (!file.isFile()) throw new Error(`Path is not a file: ${path}`)
  if (maxBytes !== undefined && file.size > maxBytes) {
    throw new Error(`File too large: ${file.size} bytes (max: ${maxBytes} bytes).`)
  }
  return { path: found, realPath, size: file.size }
}

/** Carriage returns stay, since an edit has to name the exact text. */
function selectLines(text: string, { start_line, end_line }: FileReadRequest, includeLineNumbers: boolean): string {
  const lines = text.replace(/^\uFEFF/, '').split('\n')
  if (lines.at(-1) === '') lines.pop()
  const start = Math.max(1, start_line ?? 1)
  const end = Math.min(lines.length, end_line ?? lines.length)
  if (start > end && lines.length > 0) {
    throw new Error(`No lines in the range ${start}-${end_line ?? ''}: the file has ${lines.length} lines.`)
  }
  const selected = lines.slice(start - 1, end)
  return (includeLineNumbers ? selected.map((line, index) => `${start + index} | ${line}`) : selected).join('\n')
}
