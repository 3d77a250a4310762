/*
 * Lists what session folders take on the disk, and deletes sessions by their ids. The listing
 * measures the folders first and then gives each its title and turn durations. The deletion takes
 * one id after another: `deleteOne` turns what it catches into a failure entry, and the loop sorts
 * the ids into deleted and failed ones. Both rely on the store to tell sessions that have a record
 * from folders that have none.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { formatError } from '@loomdesk/engine-shared'
import type { SessionStorageEntry, StorageDeletion, StorageDeletionFailure } from '@loomdesk/ipc/areas/sessionStorage'
import { readSessionDeletionJournal } from './deletionJournal.ts'
import { restoreSession } from './restoreSessions.ts'
import type { SessionDeletions } from './sessionDeletions.ts'
import type { SessionEndings } from './sessionEndings.ts'
import { dirSize, isSessionFolderName, measureSessionsUsage } from './sessionFolders.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'
import type { TurnLog } from './turnLog.ts'

interface ListNeeds {
  dataDir: string
  store: SessionStore
  turnLog: TurnLog
}

/** What sessions take on the disk, the largest first, with folders that deleted ones have left. */
export async function listStorage({ dataDir, store, turnLog }: ListNeeds): Promise<SessionStorageEntry[]> {
  const sessionsDir = join(dataDir, 'sessions')
  // Archived sessions are included, for the keys also tell the measuring which folders belong to a
  // known session.
  const titles = new Map(store.list(true).map(({ id, title }) => [id, title]))
  const entries: SessionStorageEntry[] = []
  for (const usage of await measureSessionsUsage(sessionsDir, new Set(titles.keys()))) {
    const { sessionId } = usage
    const title = titles.get(sessionId) ?? restoreSession(sessionsDir, sessionId)?.title
    entries.push({ ...usage, title, ...turnLog.sessionsDuration([sessionId]) })
    // Reading a manifest and the turn log is synchronous. This lets other events of the process
    // have their turn between two sessions.
    await setImmediate()
  }
  return entries
}

interface DeletionNeeds extends Pick<SessionServices, 'dataDir' | 'log'> {
  store: SessionStore
  endings: SessionEndings
  deletions: SessionDeletions
}

/** Deletes sessions, also those of which only files are left. One that cannot be deleted keeps no other from being. */
export async function deleteStorage(needs: DeletionNeeds, sessionIds: readonly string[]): Promise<StorageDeletion> {
  const deletion: StorageDeletion = { deleted: [], freedBytes: 0, failures: [] }
  for (const sessionId of new Set(sessionIds)) {
    // Must come before the path is joined: `x/../abc` would otherwise end in the folder of `abc`,
    // and `..` in the data directory.
    if (!isSessionFolderName(sessionId)) {
      const error = `No session can have the folder "${sessionId}".`
      deletion.failures.push({ sessionId, error, isPending: false })
      continue
    }
    const folder = join(needs.dataDir, 'sessions', sessionId)
    const bytes = await dirSize(folder)
    const failure = await deleteOne(needs, sessionId, folder)
    if (failure) deletion.failures.push(failure)
    else deletion.deleted.push(sessionId)
    // Depends on the folder, not on success: a session whose folder went before a later step
    // failed still counts as freed space.
    if (!existsSync(folder)) deletion.freedBytes += bytes
  }
  return deletion
}

/** Answers nothing when nothing is left of the session. */
async function deleteOne(
  { dataDir, store, endings, deletions, log }: DeletionNeeds,
  sessionId: string,
  folder: string,
): Promise<StorageDeletionFailure | undefined> {
  let isKnown = false
  let error: string
  try {
    // Another process may have created the session, or be in the middle of deleting it.
    isKnown = store.sessionExistsDurably(sessionId) || readSessionDeletionJournal(dataDir, sessionId) !== undefined
    // Nothing is left to delete, so the id is reported as deleted.
    if (!isKnown && !existsSync(folder)) return undefined
    const { failures } = await (isKnown ? endings.deleteSession(sessionId) : deletions.deleteOrphan(sessionId))
    const [failure] = failures
    if (!failure) return undefined
    error = failure.error
  } catch (thrown) {
    log.warn({ err: thrown, sessionId }, 'The storage of a session could not be deleted')
    error = formatError(thrown)
  }
  // Pending means that the session was known but its record is gone, so the deletion has begun and
  // not finished. While the record is there, or when the lookup itself threw, it is not pending.
  return { sessionId, error, isPending: isKnown && !store.rawRecord(sessionId) }
}
