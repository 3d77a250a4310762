import type { TextEncoding } from '@loomdesk/ipc/areas/fs'
import type { DBSchema } from 'idb'
import { pageDatabase } from '../../store/database.ts'
import type { FileSource } from './fileSource.ts'

/** A text that was not saved to its file. */
export interface FileDraft {
  content: string
  encoding: TextEncoding
  /** The digest of the file that the text is to replace. */
  digest: string | null
}

interface Drafts extends DBSchema {
  /** `sessionId` is the file's owner. Only sessions were when the first drafts were stored. */
  drafts: { key: [owner: string, path: string]; value: FileDraft & { sessionId: string; path: string } }
}

const open = pageDatabase<Drafts>('loomdesk.file-drafts', (database) => {
  database.createObjectStore('drafts', { keyPath: ['sessionId', 'path'] })
})

type Place = Pick<FileSource, 'owner' | 'path'>

export async function readFileDraft({ owner, path }: Place): Promise<FileDraft | undefined> {
  return (await open()).get('drafts', [owner, path])
}

export async function saveFileDraft({ owner, path }: Place, draft: FileDraft): Promise<void> {
  const transaction = (await open()).transaction('drafts', 'readwrite')
  const saved = transaction.store.put({ ...draft, sessionId: owner, path })
  // The page may be about to go, and would not be there to end it.
  transaction.commit()
  await Promise.all([saved, transaction.done])
}

export async function deleteFileDraft({ owner, path }: Place): Promise<void> {
  await (await open()).delete('drafts', [owner, path])
}

/** The paths of a session's files with texts that were not saved. */
export async function listFileDraftsOf(sessionId: string): Promise<string[]> {
  const keys = await (await open()).getAllKeys('drafts', draftsOf(sessionId))
  return keys.map(([, path]) => path)
}

export async function deleteFileDraftsOf(sessionId: string): Promise<void> {
  await (await open()).delete('drafts', draftsOf(sessionId))
}

/** Deletes the drafts of all owners whose names begin with the prefix. */
export async function deleteFileDraftsBelow(prefix: string): Promise<void> {
  await (await open()).delete('drafts', IDBKeyRange.bound([prefix], [`${prefix}\uffff`]))
}

const draftsOf = (sessionId: string) => IDBKeyRange.bound([sessionId], [sessionId, []])
