import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { formatMarkdownFrontmatter } from '@loomdesk/engine-shared'
import { withFileLock, writeFileAtomic } from '@loomdesk/engine-shared/storage'
import { appendMemoryIndexEntry, ensureMemoryDir } from './memoryIndex.ts'
import { assertSafeMemoryPath } from './memoryPaths.ts'

export const MEMORY_TYPES = ['user', 'feedback', 'project', 'reference'] as const

/** One fact, as it is kept in a file of its own. */
export interface NewMemory {
  /** The file's name without its ending. */
  name: string
  description: string
  type: (typeof MEMORY_TYPES)[number]
  text: string
}

/** Writes the file and the line of the index that leads to it. Another memory of the same name stays. */
export async function saveMemory(memoryDir: string, memory: NewMemory): Promise<void> {
  await ensureMemoryDir(memoryDir)
  let name = memory.name
  for (let number = 2; existsSync(join(memoryDir, `${name}.md`)); number++) name = `${memory.name}-${number}`
  const fileName = `${name}.md`
  const path = assertSafeMemoryPath(join(memoryDir, fileName), memoryDir)
  await withFileLock(path, () => writeFileAtomic(path, renderMemoryFile({ ...memory, name })))
  await appendMemoryIndexEntry(memoryDir, { title: name, fileName, hook: memory.description })
}

export function renderMemoryFile({ name, description, type, text }: NewMemory): string {
  return formatMarkdownFrontmatter({ name, description, metadata: { type } }, `\n${text.trim()}\n`)
}
