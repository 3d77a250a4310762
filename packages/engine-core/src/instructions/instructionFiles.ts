import { readFileSync } from 'node:fs'
import { basename, dirname, extname } from 'node:path'
import { formatError, type InstructionProblem } from '@loomdesk/engine-shared'
import { ChangeCache } from './changeCache.ts'
import type { FoundFile, Place } from './findFiles.ts'

/** What a file says, as far as it can be read. */
export interface FileReading<Content> extends Pick<FoundFile, 'path' | 'place'> {
  /** Absent for an empty file. While somebody breaks a file for a moment, what it said before. */
  content?: Content | undefined
  problem?: InstructionProblem
}

/** Reads files with one parser, and each again only after it has changed. */
export class InstructionFiles<Content> {
  readonly #cache = new ChangeCache<Pick<FileReading<Content>, 'content' | 'problem'>>()
  readonly #parse: (text: string, fallbackName: string, place: Place) => Content

  constructor(parse: (text: string, fallbackName: string, place: Place) => Content) {
    this.#parse = parse
  }

  read({ place, path, realPath, stats }: FoundFile, maxBytes: number): FileReading<Content> {
    const reading = this.#cache.get(path, stats, (previous) => {
      if (stats.size > maxBytes) return { problem: { reason: 'large', detail: `${maxBytes / 1024} KB` } }
      try {
        const text = readFileSync(realPath, 'utf8')
        return text.trim() === '' ? {} : { content: this.#parse(text, nameFile(path, place), place) }
      } catch (error) {
        return { content: previous?.content, problem: { reason: 'unreadable', detail: formatError(error) } }
      }
    })
    return { path, place, ...reading }
  }
}

/** What a file is called that has no name of its own. */
function nameFile(path: string, { name }: Place): string {
  const fileName = basename(path, extname(path))
  return name ?? (fileName === 'SKILL' ? basename(dirname(path)) : fileName)
}
