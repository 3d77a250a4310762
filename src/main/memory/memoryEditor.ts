/*
 * Lists, reads, writes and deletes the Markdown memories of one project. Reading, writing and
 * deleting first turn the project path and file name into a checked path, and throw while the
 * memory is off; listing then answers with an empty result instead. A write changes the memory
 * file first and its line in the index afterwards, and a delete keeps the same order. The index
 * can itself be read and written like a memory, but it gets no line of its own and cannot be
 * deleted.
 */
import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { changeMarkdownFrontmatter } from '@loomdesk/engine-shared'
import { withFileLock, writeFileAtomic } from '@loomdesk/engine-shared/storage'
import { localizedError } from '@loomdesk/ipc'
import type { MemoryListing, MemoryText } from '@loomdesk/ipc/areas/memory'
import type { ServiceBase } from '../service/index.ts'
import { memoryAgeDays, parseMemory, quoteDescription, scanMemoryFiles } from './memoryFiles.ts'
import type { MemoryFolders } from './memoryFolders.ts'
import {
  appendMemoryIndexEntry,
  ensureMemoryDir,
  MEMORY_ENTRYPOINT_NAME,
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
    // Trimmed, so an index of nothing but whitespace counts as none and its name is left out. The
    // trimmed text is also what the truncation check compares, so surrounding blank lines alone
    // never report a cut.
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
      ...(index !== '' && { indexFileName: MEMORY_ENTRYPOINT_NAME }),
      indexTruncated: truncateEntrypoint(index) !== index,
      customDirectory: directory !== folders.resolveDefaultMemoryDir(projectPath),
      oversized: memories.filter(({ oversized }) => oversized).map(({ fileName }) => fileName),
    }
  }

  async readMemory(projectPath: string, fileName: string): Promise<MemoryText> {
    const { path } = this.#locate(projectPath, fileName)
    return toMemoryText(await readMemoryText(path))
  }

  /** What else the file says of itself stays. Fails where it no longer says what the person has seen. */
  async writeMemory(
    projectPath: string,
    fileName: string,
    { description, text }: MemoryText,
    seen?: MemoryText,
  ): Promise<void> {
    const { directory, path } = this.#locate(projectPath, fileName)
    await ensureMemoryDir(directory)
    // Reading, comparing and writing share one lock, or another holder of it could change the file
    // between the comparison and the write.
    await withFileLock(path, async () => {
      const content = await readMemoryText(path)
      const current = toMemoryText(content)
      // Both sides are compared trimmed, as toMemoryText delivers them, so differences in outer
      // whitespace are no conflict. Without a seen text, the write goes ahead unchecked.
      if (seen && (current.text !== seen.text.trim() || current.description !== seen.description)) {
        throw localizedError('An agent has changed this memory meanwhile.', 'memoryRefusal.changed')
      }
      const { hadFrontmatter, parseError } = parseMemory(content)
      // A header that cannot be read is a part of the text.
      const hasHeader = (hadFrontmatter && parseError === undefined) || description !== undefined
      // An undefined description changes nothing in the header, while an empty string is passed on
      // as a new value.
      const changes = description === undefined ? {} : { description }
      // With a header, " Use tabs. " becomes "\nUse tabs.\n", which leaves a blank line below it;
      // without one it becomes "Use tabs.\n".
      const body = `${hasHeader ? '\n' : ''}${text.trim()}\n`
      writeFileAtomic(path, changeMarkdownFrontmatter(quoteDescription(content), changes, body))
    })
    if (path === resolveMemoryEntrypoint(directory)) return
    // With no description the hook is undefined, so an existing line keeps its old wording: "-
    // [a](a.md) — tabs" stays as it is.
    await appendMemoryIndexEntry(directory, { fileName, hook: description })
  }

  /** Answers whether there was anything to delete. */
  async deleteMemoryFile(projectPath: string, fileName: string): Promise<boolean> {
    const { directory, path } = this.#locate(projectPath, fileName)
    if (path === resolveMemoryEntrypoint(directory)) {
      throw localizedError('El índice no se borra: vacíalo si quieres empezar de cero.', 'memoryRefusal.index')
    }
    // Asked before the removal, because rm with force succeeds just the same when the file is
    // missing.
    const isThere = existsSync(path)
    await rm(path, { force: true })
    // Runs even when the file was already gone, so a leftover line in the index can still be
    // cleared and counts as something deleted.
    const wasIndexed = await removeMemoryIndexEntry(directory, fileName)
    return isThere || wasIndexed
  }

  #locate(projectPath: string, fileName: string): { directory: string; path: string } {
    const directory = this.#needs.folders.resolveSessionMemoryDir(projectPath)
    if (directory === undefined) throw new Error('The memory of this project is turned off.')
    return { directory, path: assertSafeMemoryPath(join(directory, fileName), directory) }
  }
}

function toMemoryText(content: string): MemoryText {
  const { data, body } = parseMemory(content)
  const { description } = data
  return { ...(typeof description === 'string' && { description: description.trim() }), text: body.trim() }
}
