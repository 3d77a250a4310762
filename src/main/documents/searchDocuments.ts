import type { DocumentReading } from '@loomdesk/ipc/areas/documents'
import { DocumentServiceError, invalidOperation } from './documentError.ts'
import { isTextMime } from '../../shared/documents/documentMime.ts'
import type { ListedDocument, MayRead } from './listDocuments.ts'

export interface SearchHit {
  path: string
  /** Counted from 1. */
  line: number
  fragment: string
}

interface Library {
  list(path: string, mayRead?: MayRead): Promise<ListedDocument[]>
  read(path: string): Promise<DocumentReading>
}

interface Options {
  limit?: number | undefined
  mayRead?: MayRead
  signal?: AbortSignal | undefined
}

const MAX_LIMIT = 200
const MAX_FRAGMENT_LENGTH = 240

/** Finds the lines that hold a text, whatever its letter case, in the order of the listing. */
export async function searchDocuments(
  library: Library,
  query: string,
  { limit = 50, mayRead, signal }: Options,
): Promise<SearchHit[]> {
  const needle = query.trim().toLocaleLowerCase()
  if (needle === '') throw invalidOperation('La búsqueda documental necesita texto', 'documentFailures.search')
  if (!Number.isInteger(limit) || limit < 1 || limit > MAX_LIMIT) {
    throw invalidOperation('Límite de búsqueda inválido', 'documentFailures.search')
  }
  const hits: SearchHit[] = []
  for (const { path } of flattenDocuments(await library.list('', mayRead)).filter(({ mime }) => isTextMime(mime))) {
    signal?.throwIfAborted()
    const content = await readUnlessClosed(library, path)
    for (const [index, line] of content.split('\n').entries()) {
      if (!line.toLocaleLowerCase().includes(needle)) continue
      hits.push({ path, line: index + 1, fragment: line.trim().slice(0, MAX_FRAGMENT_LENGTH) })
      if (hits.length === limit) return hits
    }
  }
  return hits
}

/** The files in a listing and its folders, in the same order. */
export function flattenDocuments(entries: readonly ListedDocument[]): ListedDocument[] {
  return entries.flatMap((entry) => (entry.kind === 'file' ? [entry] : flattenDocuments(entry.children ?? [])))
}

/** Reads a document. Empty for one that has gone meanwhile, or is too large, so that it has no hits. */
async function readUnlessClosed(library: Library, path: string): Promise<string> {
  try {
    const { content } = await library.read(path)
    return content
  } catch (error) {
    if (!(error instanceof DocumentServiceError)) throw error
    return ''
  }
}
