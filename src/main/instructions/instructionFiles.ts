import { readFileSync } from 'node:fs'
import { basename, extname } from 'node:path'
import { formatError } from '@loomdesk/engine-shared'
import type { InstructionProblem } from '@loomdesk/ipc/areas/instructions'
import { ChangeCache } from './changeCache.ts'
import type { FoundFile } from './findFiles.ts'

/** What a file says, as far as it can be read. */
export interface FileReading<Content> extends Pick<FoundFile, 'path' | 'place'> {
  /** Absent for an empty file. While somebody breaks a file for a moment, what it said before. */
  content?: Content | undefined
  problem?: InstructionProblem
}

/** Reads files with one parser, and each again only after it has changed. */
export class InstructionFiles<Content> {
  readonly #cache = new ChangeCache<Pick<FileReading<Content>, 'content' | 'problem'>>()
  readonly #parse: (text: string, fallbackName: string) => Content

  constructor(parse: (text: string, fallbackName: string) => Content) {
    this.#parse = parse
  }

  read({ place, path, realPath, stats }: FoundFile, maxBytes: number): FileReading<Content> {
    const reading = this.#cache.get(path, stats, (previous) => {
      if (stats.size > maxBytes) return { problem: { reason: 'large', detail: `${maxBytes / 1024} KB` } }
      try {
        const text = readFileSync(realPath, 'utf8')
        const name = place.name ?? basename(path, extname(path))
        return text.trim() === '' ? {} : { content: this.#parse(text, name) }
      } catch (error) {
        return { content: previous?.content, problem: { reason: 'unreadable', detail: formatError(error) } }
      }
    })
    return { path, place, ...reading }
  }
}
