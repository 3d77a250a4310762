import { join } from 'node:path'
import type { MemoryRuntimeStatus } from '@loomdesk/ipc/areas/memory'
import { type MemoryHeader, scanMemoryFiles } from './memoryFiles.ts'
import { assertSafeMemoryPath } from './memoryPaths.ts'
import { readMemoryText } from './readMemoryText.ts'

/** One session's way to the memory of its project, and what it has had of it. */
export class SessionMemoryCache {
  readonly directory: string
  /** The memories by their names, once they were loaded. */
  #loaded: ReadonlyMap<string, { mtimeMs: number; text: string }> | undefined
  #lastRecallMs: number | null = null
  #injected = 0

  constructor(directory: string) {
    this.directory = directory
  }

  get status(): MemoryRuntimeStatus {
    const memories = [...(this.#loaded?.values() ?? [])]
    return {
      loaded: this.#loaded !== undefined,
      files: memories.length,
      bytes: memories.reduce((sum, { text }) => sum + Buffer.byteLength(text), 0),
      lastRecallMs: this.#lastRecallMs,
      injected: this.#injected,
    }
  }

  /** Reads all memories that can be recalled, so that a recall waits for no disk. */
  async load(): Promise<void> {
    const memories = (await scanMemoryFiles(this.directory)).filter(({ oversized }) => !oversized)
    const loading = memories.map(async ({ fileName, mtimeMs }) => {
      return [fileName, { mtimeMs, text: await this.#readFile(fileName) }] as const
    })
    this.#loaded = new Map(await Promise.all(loading))
  }

  /** Forgets what was loaded. From now on, memories come from the disk. */
  clear(): void {
    this.#loaded = undefined
  }

  async read({ fileName, mtimeMs }: MemoryHeader): Promise<string> {
    const loaded = this.#loaded?.get(fileName)
    // Agents change the files while they work.
    return loaded?.mtimeMs === mtimeMs ? loaded.text : this.#readFile(fileName)
  }

  noteRecall(lastRecallMs: number, injected: number): void {
    this.#lastRecallMs = lastRecallMs
    this.#injected += injected
  }

  #readFile(fileName: string): Promise<string> {
    return readMemoryText(assertSafeMemoryPath(join(this.directory, fileName), this.directory))
  }
}
