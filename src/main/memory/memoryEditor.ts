import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { formatMarkdownFrontmatter, parseMarkdownFrontmatter } from '@loomdesk/engine-shared'
import { withFileLock, writeFileAtomic } from '@loomdesk/engine-shared/storage'
import type { MemoryListing } from '@loomdesk/ipc/areas/memory'
import type { ServiceBase } from '../service/index.ts'
import { memoryAgeDays, scanMemoryFiles } from './memoryFiles.ts'
import type { MemoryFolders } from './memoryFolders.ts'
import {
  appendMemoryIndexEntry,
  ensureMemoryDir,
  readEntrypoint,
  removeMemoryIndexEntry,
  resolveMemoryEntrypoint,
} from './memoryIndex.ts'
import { assertSafeMemoryPath } from './memoryPaths.ts'
import { truncateEntrypoint } from './memoryPrompt.ts'
import { readMemoryText } from './readMemoryText.ts'

interface Needs extends Pick<ServiceBase, 'now'> {
  folders: MemoryFolders
}

interface MemoryText {
  description?: string | undefined
  text: string
}

/** The files of a project's memory, as people see and change them. */
export class MemoryEditor {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async listMemories(projectPath: string): Promise<MemoryListing> {
    const { folders, now } = this.#needs
    const directory = folders.resolveSessionMemoryDir(projectPath)
    const nothing = { entries: [], indexTruncated: false, customDirectory: false, oversized: [] }
    if (directory === undefined) return { enabled: false, ...nothing }
    const memories = await scanMemoryFiles(directory)
    const index = (await readEntrypoint(directory)).trim()
    return {
      enabled: true,
      directory,
      entries: memories.map(({ fileName, description, type, mtimeMs }) => ({
        fileName,
        ...(description !== undefined && { description }),
        ...(type !== undefined && { type }),
        ageDays: memoryAgeDays(mtimeMs, now()),
      })),
      indexTruncated: truncateEntrypoint(index) !== index,
      customDirectory: directory !== folders.resolveDefaultMemoryDir(projectPath),
      oversized: memories.filter(({ oversized }) => oversized).map(({ fileName }) => fileName),
    }
  }

  async readMemory(projectPath: string, fileName: string): Promise<MemoryText> {
    const { path } = this.#locate(projectPath, fileName)
    const { data, body } = parseMarkdownFrontmatter(await readMemoryText(path))
    const { description } = data
    return { ...(typeof description === 'string' && { description }), text: body.trim() }
  }

  /** What else the file says of itself stays. */
  async writeMemory(projectPath: string, fileName: string, { description, text }: MemoryText): Promise<void> {
    const { directory, path } = this.#locate(projectPath, fileName)
    await ensureMemoryDir(directory)
    await withFileLock(path, async () => {
      const { data, hadFrontmatter } = parseMarkdownFrontmatter(await readMemoryText(path))
      const header = { ...data, ...(description !== undefined && { description }) }
      const hasHeader = hadFrontmatter || description !== undefined
      writeFileAtomic(path, hasHeader ? formatMarkdownFrontmatter(header, `\n${text.trim()}\n`) : `${text.trim()}\n`)
    })
    if (path === resolveMemoryEntrypoint(directory)) return
    await appendMemoryIndexEntry(directory, { fileName, hook: description })
  }

  /** Answers whether there was anything to delete. */
  async deleteMemoryFile(projectPath: string, fileName: string): Promise<boolean> {
    const { directory, path } = this.#locate(projectPath, fileName)
    if (path === resolveMemoryEntrypoint(directory)) {
      throw new Error('El índice no se borra: vacíalo si quieres empezar de cero.')
    }
    const isThere = existsSync(path)
    await rm(path, { force: true })
    const wasIndexed = await removeMemoryIndexEntry(directory, fileName)
    return isThere || wasIndexed
  }

  #locate(projectPath: string, fileName: string): { directory: string; path: string } {
    const directory = this.#needs.folders.resolveSessionMemoryDir(projectPath)
    if (directory === undefined) throw new Error('The memory of this project is turned off.')
    return { directory, path: assertSafeMemoryPath(join(directory, fileName), directory) }
  }
}
