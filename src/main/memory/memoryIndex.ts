import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { withFileLock, writeFileAtomic } from '@loomdesk/engine-shared/storage'
import { localizedText } from '@loomdesk/ipc'
import { MemoryPathError } from './memoryPaths.ts'
import { readMemoryText } from './readMemoryText.ts'

/** The file whose text every session knows. It has a line for each memory. */
export const MEMORY_ENTRYPOINT_NAME = 'MEMORY.md'

const MAX_READ_BYTES = 1024 * 1024

export interface MemoryIndexEntry {
  /** Without title or hook, the memory's line keeps what it says. */
  title?: string | undefined
  /** Relative to the memory. */
  fileName: string
  hook?: string | undefined
}

export function resolveMemoryEntrypoint(memoryDir: string): string {
  return join(memoryDir, MEMORY_ENTRYPOINT_NAME)
}

/** Reads as much of the index as anybody looks at. Empty while there is none. */
export function readEntrypoint(memoryDir: string): Promise<string> {
  return readMemoryText(resolveMemoryEntrypoint(memoryDir), MAX_READ_BYTES)
}

export async function ensureMemoryDir(memoryDir: string): Promise<string> {
  try {
    await mkdir(memoryDir, { recursive: true })
  } catch (error) {
    const code = error instanceof Error && 'code' in error ? ` (${String(error.code)})` : ''
    const message = `No se pudo crear el directorio de memoria "${memoryDir}"${code}. Revisa los permisos o desactiva la memoria.`
    throw new MemoryPathError(localizedText(message, 'memoryRefusal.noFolder', { path: memoryDir }), { cause: error })
  }
  return memoryDir
}

/** Adds the memory's line, or puts it in the place of the one that it had. */
export async function appendMemoryIndexEntry(memoryDir: string, entry: MemoryIndexEntry): Promise<void> {
  await ensureMemoryDir(memoryDir)
  await changeIndex(memoryDir, (lines) => {
    const place = lines.findIndex(pointsTo(entry.fileName))
    const line = formatIndexEntry(entry, lines[place])
    return place === -1 ? [...lines, line] : lines.with(place, line)
  })
}

/** Answers whether there was a line to remove. */
export function removeMemoryIndexEntry(memoryDir: string, fileName: string): Promise<boolean> {
  return changeIndex(memoryDir, (lines) => {
    const others = lines.filter((line) => !pointsTo(fileName)(line))
    return others.length === lines.length ? undefined : others
  })
}

/** Agents write the file, too, and know nothing of the lock: so it is only ever changed line by line. */
async function changeIndex(
  memoryDir: string,
  change: (lines: readonly string[]) => readonly string[] | undefined,
): Promise<boolean> {
  const path = resolveMemoryEntrypoint(memoryDir)
  return withFileLock(path, async () => {
    const lines = change((await readMemoryText(path)).split('\n'))
    if (lines) writeFileAtomic(path, `${lines.join('\n').trimEnd()}\n`)
    return lines !== undefined
  })
}

function pointsTo(fileName: string): (line: string) => boolean {
  return (line) => line.includes(`](${fileName})`)
}

function formatIndexEntry({ title, fileName, hook }: MemoryIndexEntry, oldLine = ''): string {
  const [oldStart = '', oldEnd = ''] = oldLine.split(`](${fileName})`)
  const name = title ?? (oldStart.replace(/^[^[]*\[/, '') || fileName.replace(/\.md$/i, ''))
  return `- [${name}](${fileName}) — ${hook ?? oldEnd.replace(/^[\s—-]+/, '')}`.replaceAll(/\s+/g, ' ').trim()
}
