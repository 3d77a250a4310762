import type { TextEncoding } from '@loomdesk/ipc/areas/fs'
import type { DBSchema } from 'idb'
import { pageDatabase } from '../../store/database.ts'

/** A text that was not saved to its file. */
export interface FileDraft {
  sessionId: string
  path: string
  content: string
  encoding: TextEncoding
  /** Of the file that the text is to replace. */
  digest: string | null
}

interface Drafts extends DBSchema {
  drafts: { key: [sessionId: string, path: string]; value: FileDraft }
}

const open = pageDatabase<Drafts>('loomdesk.file-drafts', (database) => {
  database.createObjectStore('drafts', { keyPath: ['sessionId', 'path'] })
})

type Place = Pick<FileDraft, 'sessionId' | 'path'>

export async function readFileDraft({ sessionId, path }: Place): Promise<FileDraft | undefined> {
  return (await open()).get('drafts', [sessionId, path])
}

export async function saveFileDraft(draft: FileDraft): Promise<void> {
  const transaction = (await open()).transaction('drafts', 'readwrite')
  const saved = transaction.store.put(draft)
  // The page may be about to go, and would not be there to end it.
  transaction.commit()
  await Promise.all([saved, transaction.done])
}

export async function deleteFileDraft({ sessionId, path }: Place): Promise<void> {
  await (await open()).delete('drafts', [sessionId, path])
}

/** The paths of a session's files with texts that were not saved. */
export async function listFileDraftsOf(sessionId: string): Promise<string[]> {
  const keys = await (await open()).getAllKeys('drafts', draftsOf(sessionId))
  return keys.map(([, path]) => path)
}

export async function deleteFileDraftsOf(sessionId: string): Promise<void> {
  await (await open()).delete('drafts', draftsOf(sessionId))
}

const draftsOf = (sessionId: string) => IDBKeyRange.bound([sessionId], [sessionId, []])
