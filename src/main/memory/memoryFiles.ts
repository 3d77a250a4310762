import { open, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord, parseMarkdownFrontmatter } from '@loomdesk/engine-shared'
import { MEMORY_ENTRYPOINT_NAME } from './memoryIndex.ts'

const MAX_MEMORY_FILES = 200
/** How many levels of folders count. */
const MAX_MEMORY_DEPTH = 4
const MAX_MEMORY_HEADER_BYTES = 4096
const MAX_MEMORY_HEADER_LINES = 30
/** The longest file that counts as a memory. A longer one is no note, and agents read it for themselves. */
const MAX_MEMORY_FILE_BYTES = 32 * 1024
const DAY_MS = 24 * 60 * 60_000

/** What a memory says of itself. */
export interface MemoryHeader {
  /** Relative to the memory. */
  fileName: string
  filePath: string
  description?: string
  type?: string
  mtimeMs: number
  oversized: boolean
  /** The names of the tools that it is about. */
  tools: string[]
}

/** The newest first. Of more files than fit, those nearest to the top of the memory are listed. */
export async function scanMemoryFiles(
  memoryDir: string,
  { signal }: { signal?: AbortSignal } = {},
): Promise<MemoryHeader[]> {
  const fileNames: string[] = []
  const folders = [{ path: '', depth: 0 }]
  for (let folder = folders.shift(); folder && fileNames.length < MAX_MEMORY_FILES; folder = folders.shift()) {
    if (signal?.aborted) return []
    const { path, depth } = folder
    // In their order, since what comes first is what is listed.
    const entries = await readdir(join(memoryDir, path), { withFileTypes: true }).catch(() => [])
    for (const entry of entries.toSorted((a, b) => a.name.localeCompare(b.name))) {
      if (depth >= MAX_MEMORY_DEPTH) break
      if (entry.isDirectory()) folders.push({ path: join(path, entry.name), depth: depth + 1 })
      const isMemory = entry.isFile() && entry.name.endsWith('.md') && entry.name !== MEMORY_ENTRYPOINT_NAME
      if (isMemory) fileNames.push(join(path, entry.name))
    }
  }
  const headers = await Promise.all(
    fileNames.slice(0, MAX_MEMORY_FILES).map((fileName) => readMemoryHeader(memoryDir, fileName)),
  )
  if (signal?.aborted) return []
  return headers
    .filter((header) => header !== undefined)
    .toSorted((a, b) => b.mtimeMs - a.mtimeMs || a.fileName.localeCompare(b.fileName))
}

/** The header's sentence as far as it stands there without quotes, and all before it. */
const PLAIN_DESCRIPTION = /^(\uFEFF?---[ \t]*\r?\n(?:(?!---).*\n)*?description:[ \t]*)([^\s"'|>].*)/

export function parseMemory(content: string): ReturnType<typeof parseMarkdownFrontmatter> {
  return parseMarkdownFrontmatter(quoteDescription(content))
}

/** Agents write the sentence as it comes, where a colon, a "#" or an "@" means something else to YAML. */
export function quoteDescription(content: string): string {
  let sentence = ''
  const quoted = content.replace(PLAIN_DESCRIPTION, (_, before: string, plain: string) => {
    sentence = plain.trim()
    return before + JSON.stringify(sentence)
  })
  const { hadFrontmatter, parseError } = parseMarkdownFrontmatter(quoted)
  // One over several lines needs no quotes, and neither does one that YAML reads as it stands.
  const isNeeded = hadFrontmatter && parseError === undefined
  return isNeeded && parseMarkdownFrontmatter(content).data.description !== sentence ? quoted : content
}

export function memoryAgeDays(mtimeMs: number, now: number): number {
  return Math.max(0, Math.floor((now - mtimeMs) / DAY_MS))
}

/** Nothing for a file that cannot be read, or is gone by now. */
async function readMemoryHeader(memoryDir: string, fileName: string): Promise<MemoryHeader | undefined> {
  const filePath = join(memoryDir, fileName)
  try {
    await using file = await open(filePath)
    const { size, mtimeMs } = await file.stat()
    const { buffer, bytesRead } = await file.read(Buffer.alloc(MAX_MEMORY_HEADER_BYTES))
    const head = buffer.toString('utf8', 0, bytesRead).split('\n', MAX_MEMORY_HEADER_LINES).join('\n')
    const { data } = parseMemory(head)
    const metadata = isRecord(data.metadata) ? data.metadata : {}
    const { description } = data
    const { type } = metadata
    return {
      fileName,
      filePath,
      ...(typeof description === 'string' && { description }),
      ...(typeof type === 'string' && { type }),
      mtimeMs,
      oversized: size > MAX_MEMORY_FILE_BYTES,
      tools: readToolNames(data, metadata),
    }
  } catch {
    return undefined
  }
}

function readToolNames(...records: readonly Record<string, unknown>[]): string[] {
  const names = records.flatMap(({ tool, tools }) => [tool, tools].flat())
  return [...new Set(names.filter((name) => typeof name === 'string'))].toSorted((a, b) => a.localeCompare(b))
}
