/*
 * Keeps the index file of a library up to date. It lists the documents with their digests, takes
 * over the entries of the earlier index whose digest still fits, and prepares excerpts for the
 * rest. Documents without readable text get their fixed summary at once; the others go to a model
 * in batches, and the index is saved after each batch. A run that fails halfway can therefore be
 * repeated, and asks only about what is still undescribed.
 */
import { PROJECTS_DIRECTORY, SESSIONS_DIRECTORY } from '../../../shared/documents/innerLibraries.ts'
import { TEMPORARY_DIRECTORY } from '../../../shared/documents/temporaryFile.ts'
import { DocumentServiceError } from '../documentError.ts'
import type { FileDigests } from '../hashFile.ts'
import type { ListedDocument, MayRead } from '../listDocuments.ts'
import type { OpenLibrary } from '../openLibrary.ts'
import { flattenDocuments } from '../searchDocuments.ts'
import { type Excerpt, prepareExcerpt } from './excerpts.ts'
import { DOCUMENT_INDEX_FILENAME, formatIndex, type IndexEntry, parseIndex } from './indexFile.ts'
import { type AskModel, splitIntoBatches, summarizeBatch } from './summarize.ts'

interface Needs {
  digests: FileDigests
  ask: AskModel
  /** What agents may not read stays out: the index goes into their prompts. */
  mayRead: MayRead
}

/** Describes the documents of a library for agents. What has not changed since the last run keeps its description. */
export async function indexLibrary(library: OpenLibrary, { digests, ask, mayRead }: Needs) {
  const documents = await listIndexed(library, digests, mayRead)
  const previous = await unlessGone(readIndexFile(library))
  const known = new Map(parseIndex(previous?.content ?? '').map((entry) => [entry.path, entry]))
  const entries = new Map<string, IndexEntry>()
  // Follows the file as this run last read or wrote it, since each save must name the digest of
  // the one before.
  let saved = previous
  /** Saves what there is at once, so that a later failure costs nobody what was paid for. */
  const save = async () => {
    // Goes through `documents`, not `entries`, so the index stays sorted by path however the
    // descriptions arrive. Documents not described yet are left out.
    const content = formatIndex(documents.flatMap(({ path }) => entries.get(path) ?? []))
    // An unchanged index is not written again.
    if (content === saved?.content) return
    // If somebody changes the index during the run, the digest no longer fits and the write is
    // refused, rather than losing that change.
    const written = await library.write(DOCUMENT_INDEX_FILENAME, content, { expectedDigest: saved?.digest })
    saved = { content, digest: written.digest }
  }

  const excerpts: (Excerpt & Document)[] = []
  for (const document of documents) {
    const entry = known.get(document.path)
    if (entry?.digest === document.digest) entries.set(document.path, entry)
    else {
      const excerpt = await unlessGone(prepareExcerpt(library, document.path))
      if (excerpt) excerpts.push({ ...document, ...excerpt })
    }
  }
  // Has to be taken here, while `entries` holds nothing but reused ones.
  const reusedCount = entries.size
  const add = ({ path, digest: described, kindLabel }: Excerpt & Document, summary: string, keywords: string[] = []) =>
    entries.set(path, { path, digest: described, summary, keywords, ...(kindLabel && { kindLabel }) })
  for (const document of excerpts) if (document.excerpt === null) add(document, document.staticSummary ?? '')
  await save()
  const toAsk = excerpts.flatMap((document) =>
    document.excerpt === null ? [] : { ...document, excerpt: document.excerpt },
  )
  for (const batch of splitIntoBatches(toAsk)) {
    const summaries = await summarizeBatch(batch, ask)
    for (const document of toAsk.filter(({ path }) => batch.some((one) => one.path === path))) {
      // Relies on `summarizeBatch` answering for every document of its batch; a missing path would
      // throw here.
      const { summary, keywords } = summaries.get(document.path)!
      add(document, summary, keywords)
    }
    await save()
  }
  return { indexedCount: excerpts.length, reusedCount, totalCount: entries.size }
}

interface Document {
  path: string
  mime: string
  digest: string
}

async function listIndexed(library: OpenLibrary, digests: FileDigests, mayRead: MayRead): Promise<Document[]> {
  // Other libraries lie in that of a folder, and have an index of their own.
  const excluded = [
    TEMPORARY_DIRECTORY,
    ...(library.root.holdsArtifacts ? [PROJECTS_DIRECTORY, SESSIONS_DIRECTORY] : []),
  ]
  // The index must not describe itself, nor files left from writing. Excluded folders count only
  // as the first part of a path, so one of the same name deeper down is still indexed.
  const isIndexed = ({ path, name }: ListedDocument) =>
    path !== DOCUMENT_INDEX_FILENAME && !/\.loomdesk-.*\.tmp$/.test(name) && !excluded.includes(path.split('/')[0]!)
  const files = flattenDocuments(await library.list('', mayRead))
    .filter(isIndexed)
    .toSorted((a, b) => a.path.localeCompare(b.path))
  const found = await digests.list(files.map(({ realPath }) => realPath))
  // Digests come in the order of the files, so the position joins them. A file that vanished since
  // the listing has none and is dropped.
  return files.flatMap(({ path, mime }, index) => {
    const digest = found[index]
    return digest === undefined ? [] : { path, mime, digest }
  })
}

async function readIndexFile(library: OpenLibrary): Promise<{ content: string; digest: string }> {
  const { content, digest } = await library.read(DOCUMENT_INDEX_FILENAME)
  return { content, digest }
}

/** Waits for a reading. Nothing for a document that is not there, or no longer. */
async function unlessGone<Result>(reading: Promise<Result>): Promise<Result | undefined> {
  try {
    return await reading
  } catch (error) {
    // Only a missing document is passed over. Any other error ends the run.
    if (error instanceof DocumentServiceError && error.code === 'not_found') return undefined
    throw error
  }
}
